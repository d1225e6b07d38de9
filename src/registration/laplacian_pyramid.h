// Laplacian pyramids, in raw16 pyramid frames of the kernel's layout (see pyramid_kernel).
//
// Samples are signed and have two fraction bits. The top level is that of the Gaussian pyramid;
// each other one holds what its Gaussian level has over the expansion of the next coarser one.
#pragma once

#include "kit/core/status.h"
#include "lx.h"

// From the first plane of `source`.
ruk_status qz_lx_build_laplacian_pyramid(const qz_frame& source, int depth, int kernelSize,
                                         const qz_frame& pyramid);

// Into the first plane of `output`, whose size is taken as that of level 0. An unchanged pyramid
// gives its source back exactly.
ruk_status qz_lx_reconstruct_laplacian_pyramid(const qz_frame& pyramid, int depth, int kernelSize,
                                               const qz_frame& output);

// Multiplies the finest `levelCount` levels, but never the top one, by (16 + gain) / 16.
ruk_status qz_lx_sharpening_apply(const qz_frame& pyramid, int depth, int kernelSize,
                                  int levelCount, uint32_t gain);
