// The step of version 1 that follows the merge.
#pragma once

#include "ull/config.h"

// From one yuv420 frame into another of its size. Where the step fails, the frame is copied.
void qz_lx_ull_sce_host(int32_t post_mode, const ull_algo_params& params, const qz_frame& src,
                        const qz_frame& dst);
