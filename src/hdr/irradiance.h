// The irradiance map: the light of the scene in linear RGB, on the scale of the last exposure.
// No host can ask for it, only tests do.
#pragma once

#include <span>

#include "hdr/chroma_stage.h"
#include "hdr/tone_lut.h"

// Blends yuv420 frames of rising exposure, none smaller than `irradiance`, into that frame: three
// planes of 16 bits, laid out as planar16 with an even stride. There is a stage for each frame
// after the first; of one frame alone no map is written. Only for the firmware are the ramps
// shortened to a power of two.
ruk_status qz_lx_irradiance_map_creation(std::span<const qz_frame> inputs,
                                         const qz_frame& irradiance,
                                         std::span<const qz_lx_chroma_stage> stages,
                                         const inverse_lut& inverse, chroma_mode mode);
