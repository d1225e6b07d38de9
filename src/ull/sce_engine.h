// Contrast enhancement as an engine.
#pragma once

#include "base/engine.h"
#include "ull/sce_settings.h"

// Works between two 4:2:0 pictures of one size; with an `enhancement_strength` of 0 it copies. Init
// reads all of `tuning`, and every run that strength and `runtime`; both may be null.
owned_engine qz_lx_sce_create_cpu(const yuv_planes<uint8_t>* src, const yuv_planes<uint8_t>* dst,
                                  const qz_lx_sce_runtime* runtime, const qz_lx_sce_tuning* tuning);
