// SCE, the enhancement of contrast, on the processor: it lifts the shadows of a picture and
// strengthens its details, and lets the colours follow.
#pragma once

#include "kit/core/status.h"
#include "ull/sce_settings.h"

// From one 4:2:0 picture into another. If a tile of luma fails, that is logged and all luma copied
// as it is; after any status but rukStsNoErr, `dst` is no picture.
ruk_status qz_lx_sce(const qz_lx_sce_settings& settings, yuv_planes<const uint8_t> src,
                     yuv_planes<uint8_t> dst);
