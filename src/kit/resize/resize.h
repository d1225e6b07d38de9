// Resizing of images of one channel, tile by tile.
//
// A caller asks for the sizes of a spec and of its init buffer, has the init of the chosen
// interpolation fill the spec, asks for the size of the work buffer, and then makes the destination
// in any number of tiles. No buffer needs an alignment. A filled spec must not be moved; it is only
// read, so calls that each have a work buffer of their own may share it.
//
// A width or height of 0 is answered with rukStsNoOperation.
#pragma once

#include "kit/core/entry.h"
#include "kit/core/types.h"

// `interpolation` is ruk_interp_nearest, _linear, _cubic_bc, _lanczos or _super. Sizes for
// `antialiasing` are reported, but no init makes such a spec.
ruk_status ruk_resize_get_size_8u(ruk_size srcSize, ruk_size dstSize, int interpolation,
                                  int antialiasing, int* specSize, int* initBufSize);

ruk_status ruk_resize_nearest_init_8u(ruk_size srcSize, ruk_size dstSize, uint8_t* spec);

// The source is at least 2 x 2. From level ssse3 on the spec for 8u holds fixed-point weights, and
// the 16u resize refuses it with rukStsContextMatchErr.
ruk_status ruk_resize_linear_init_8u(ruk_size srcSize, ruk_size dstSize, uint8_t* spec);
ruk_status ruk_resize_linear_init_16u(ruk_size srcSize, ruk_size dstSize, uint8_t* spec);

// The cubics of Mitchell and Netravali: (0, 0.5) is the Catmull-Rom spline, (1, 0) the B-spline.
// The source is at least 4 x 4.
ruk_status ruk_resize_cubic_init_8u(ruk_size srcSize, ruk_size dstSize, float valueB, float valueC,
                                    uint8_t* spec, uint8_t* initBuffer);

// Two lobes for a source of at least 4 x 4, or three for one of at least 6 x 6.
ruk_status ruk_resize_lanczos_init_8u(ruk_size srcSize, ruk_size dstSize, uint32_t numLobes,
                                      uint8_t* spec, uint8_t* initBuffer);

// Supersampling averages the area that a pixel covers. It only reduces.
ruk_status ruk_resize_super_init_8u(ruk_size srcSize, ruk_size dstSize, uint8_t* spec);

// These are the same for both depths.
inline constexpr auto& ruk_resize_get_size_16u = ruk_resize_get_size_8u;
inline constexpr auto& ruk_resize_nearest_init_16u = ruk_resize_nearest_init_8u;
inline constexpr auto& ruk_resize_cubic_init_16u = ruk_resize_cubic_init_8u;
inline constexpr auto& ruk_resize_lanczos_init_16u = ruk_resize_lanczos_init_8u;
inline constexpr auto& ruk_resize_super_init_16u = ruk_resize_super_init_8u;

// The work buffer for tiles of up to `dstSize`.
ruk_status ruk_resize_get_buffer_size(const uint8_t* spec, ruk_size dstSize, int numChannels,
                                      int* bufSize);

// Each call below makes the tile of `dstSize` at `dstOffset`, cut to the destination; it may warn
// with rukStsSizeWrn if `dstSize` exceeds the whole destination. `dst` points at the tile's first
// pixel and `src` at the source pixel int(dstOffset * (double(source size) / destination size)),
// just so: in integers that may be the next one, and the last row is then read past the image.
// Steps may have any sign; those of 16u images must be even.
KIT_FUNCTION(ruk_status, ruk_resize_nearest_8u_c1, const uint8_t* src, int srcStep, uint8_t* dst,
             int dstStep, ruk_point dstOffset, ruk_size dstSize, const uint8_t* spec,
             uint8_t* buffer);
KIT_FUNCTION(ruk_status, ruk_resize_nearest_16u_c1, const uint16_t* src, int srcStep, uint16_t* dst,
             int dstStep, ruk_point dstOffset, ruk_size dstSize, const uint8_t* spec,
             uint8_t* buffer);

// The border is ruk_border_repl or ruk_border_in_mem, with any of the flags for single sides. Where
// it lies in memory, as many pixels are read beyond the source as the filter has lobes: one for
// linear, two for cubic. `borderValue` is never read.
//
// How sums round depends on the level and on a pixel's place in its tile, so a value close to a
// half may come out one apart.
KIT_FUNCTION(ruk_status, ruk_resize_linear_8u_c1, const uint8_t* src, int srcStep, uint8_t* dst,
             int dstStep, ruk_point dstOffset, ruk_size dstSize, int borderType,
             const uint8_t* borderValue, const uint8_t* spec, uint8_t* buffer);
KIT_FUNCTION(ruk_status, ruk_resize_linear_16u_c1, const uint16_t* src, int srcStep, uint16_t* dst,
             int dstStep, ruk_point dstOffset, ruk_size dstSize, int borderType,
             const uint16_t* borderValue, const uint8_t* spec, uint8_t* buffer);
KIT_FUNCTION(ruk_status, ruk_resize_cubic_8u_c1, const uint8_t* src, int srcStep, uint8_t* dst,
             int dstStep, ruk_point dstOffset, ruk_size dstSize, int borderType,
             const uint8_t* borderValue, const uint8_t* spec, uint8_t* buffer);
KIT_FUNCTION(ruk_status, ruk_resize_cubic_16u_c1, const uint16_t* src, int srcStep, uint16_t* dst,
             int dstStep, ruk_point dstOffset, ruk_size dstSize, int borderType,
             const uint16_t* borderValue, const uint8_t* spec, uint8_t* buffer);
KIT_FUNCTION(ruk_status, ruk_resize_lanczos_8u_c1, const uint8_t* src, int srcStep, uint8_t* dst,
             int dstStep, ruk_point dstOffset, ruk_size dstSize, int borderType,
             const uint8_t* borderValue, const uint8_t* spec, uint8_t* buffer);
KIT_FUNCTION(ruk_status, ruk_resize_lanczos_16u_c1, const uint16_t* src, int srcStep, uint16_t* dst,
             int dstStep, ruk_point dstOffset, ruk_size dstSize, int borderType,
             const uint16_t* borderValue, const uint8_t* spec, uint8_t* buffer);

// Here `src` points at the first source pixel that the tile covers. This is computed in integers:
// dstOffset * source size / destination size.
KIT_FUNCTION(ruk_status, ruk_resize_super_8u_c1, const uint8_t* src, int srcStep, uint8_t* dst,
             int dstStep, ruk_point dstOffset, ruk_size dstSize, const uint8_t* spec,
             uint8_t* buffer);
KIT_FUNCTION(ruk_status, ruk_resize_super_16u_c1, const uint16_t* src, int srcStep, uint16_t* dst,
             int dstStep, ruk_point dstOffset, ruk_size dstSize, const uint8_t* spec,
             uint8_t* buffer);
