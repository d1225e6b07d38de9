// Frames and planes as files: their raw rows without padding, PGM and PPM. A writer that fails may
// leave part of its file behind.
#pragma once

#include <cstdint>

#include "base/status.h"
#include "lx.h"
#include "util/plane.h"

// Raw files ---------------------------------------------------------------------------------------

// The frame in its own layout; of yuy2, nv12_16 and planar16 an empty file. 0 or -1.
int qz_write_to_file(const qz_frame& frame, const char* path);

// An nv12 or yuv420 frame as planes of Y, U and V, then "FTRNV2" and the first seven fields of
// `params` as words of 32 bits. 0 or -1; of another format only that trailer is written.
int qz_lx_write_to_file_with_ftrn(const qz_frame* frame, const char* path,
                                  const qz_lx_runtime_params* params);

// The rows of raw16, those of tagged16 between tags that tell their size, and whatever converts to
// yuv420 as its three planes. 0 or 1.
int qz_lx_planar_image_write(const qz_lx_planar_image& image, const char* path);

// PGM and PPM -------------------------------------------------------------------------------------
//
// Where there is a `shift`, 0 to 30, samples are divided by 2^shift, rounded and saturated to 8
// bits.

// 0, or -1 after an error line. The second says 1 to a plane without pixels.
int qz_lx_write_to_pgm(const char* path, plane<const uint8_t> image);
int qz_lx_write_to_pgm_16u(const char* path, plane<const uint16_t> image, int shift);

// 0 or 1.
int qz_lx_write_to_ppm_8u_p3(const char* path, rgb_planes<const uint8_t> image);
int qz_lx_write_to_ppm_16u_p3(const char* path, rgb_planes<const uint16_t> image, int shift);
int qz_lx_write_to_ppm16_16u_p3(const char* path, rgb_planes<const uint16_t> image);

// A yuv420 or nv12 image in colour. A gray one becomes a PGM file, with that writer's result.
qz_lx_algo_status qz_lx_write_to_ppm(const qz_lx_planar_image* image, const char* path);
