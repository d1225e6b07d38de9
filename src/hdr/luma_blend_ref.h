// Fuses the lumas of three exposures as the reference target does, on whole Laplacian pyramids.
#pragma once

#include <span>

#include "hdr/luma_weights.h"

// Writes the first plane of `output`, which has the size of the inputs, from theirs. `levels`
// counts level 0 and is at most floor(log2(shorter side)). The finest `sharpening_levels`, which
// may be none, are taken (16 + sharpness) / 16 times. A failure leaves the output untouched.
ruk_status qz_lx_luma_blend(std::span<const qz_frame, 3> inputs, int levels, int kernel_size,
                            int sharpening_levels, int sharpness, const qz_lx_luma_weights& tables,
                            const qz_frame& output);
