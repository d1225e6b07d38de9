// Kernels that move pixels. They copy bytes and look at none, so each serves all types of its size.
// Addresses and steps may be odd, and a count may be 0. A name that ends in _nt, and an `nt` that
// is not 0, ask for stores past the caches; no kernel heeds them.
#pragma once

#include <cstdint>

#include "kit/core/kernel.h"

// Fills `n` elements, of as many bits as the name says, with the one at `value`. Returns `dst`.
using set_kernel = void*(const void* value, void* dst, uint32_t n);

KIT_KERNEL(ruk_set_16_kernel, set_kernel, set<2>);
KIT_KERNEL(ruk_set_64_kernel, set_kernel, set<8>);
KIT_KERNEL(ruk_set_128_kernel, set_kernel, set<16>);

// The same, with the value itself.
using set_value_kernel = uint16_t*(uint16_t value, uint16_t* dst, int n);

KIT_KERNEL(ruk_mem_set_16_kernel, set_value_kernel, set_value);

// Fills a row of so many bytes with the first pixel of `pattern`.
template <class T>
using pattern_kernel = void(const T* pattern, T* dst, uint32_t bytes, int nt);

KIT_KERNEL(ruk_set_pattern_8u_c3_kernel, pattern_kernel<uint8_t>, fill<c3>);
KIT_KERNEL(ruk_set_32f_c1_row, pattern_kernel<float>, fill<c1>);
KIT_KERNEL(ruk_set_pattern_16u_c4_kernel, pattern_kernel<uint16_t>, fill<c4>);
KIT_KERNEL(ruk_set_pattern_32f_c3_kernel, pattern_kernel<float>, fill<c3>);
KIT_KERNEL(ruk_set_pattern_32f_c4_kernel, pattern_kernel<float>, fill<c4>);

// Writes those of `n` pixels whose byte in `mask` is not 0: the first pixel of `pattern` to each.
// The others may be written back as they were.
template <class T>
using masked_set_kernel = void(const T* pattern, T* dst, uint32_t n, const uint8_t* mask);

KIT_KERNEL(ruk_set_masked_8u_c1_kernel, masked_set_kernel<uint8_t>, set_masked<c1>);
KIT_KERNEL(ruk_set_masked_8u_c3_kernel, masked_set_kernel<uint8_t>, set_masked<c3>);
KIT_KERNEL(ruk_set_masked_16u_c1_kernel, masked_set_kernel<uint16_t>, set_masked<c1>);
KIT_KERNEL(ruk_set_masked_16u_c3_kernel, masked_set_kernel<uint16_t>, set_masked<c3>);
KIT_KERNEL(ruk_set_masked_32f_c1_kernel, masked_set_kernel<float>, set_masked<c1>);
KIT_KERNEL(ruk_set_masked_32f_c3_kernel, masked_set_kernel<float>, set_masked<c3>);

// The same, but each gets the source pixel in its place. A row may move to the left within itself.
template <class T>
using masked_copy_kernel = void(const T* src, T* dst, uint32_t n, const uint8_t* mask);

KIT_KERNEL(ruk_copy_masked_8u_c1_kernel, masked_copy_kernel<uint8_t>, copy_masked<c1>);
KIT_KERNEL(ruk_copy_masked_8u_c3_kernel, masked_copy_kernel<uint8_t>, copy_masked<c3>);
KIT_KERNEL(ruk_copy_masked_16u_c1_kernel, masked_copy_kernel<uint16_t>, copy_masked<c1>);
KIT_KERNEL(ruk_copy_masked_16u_c3_kernel, masked_copy_kernel<uint16_t>, copy_masked<c3>);
KIT_KERNEL(ruk_copy_masked_32f_c1_kernel, masked_copy_kernel<float>, copy_masked<c1>);
KIT_KERNEL(ruk_copy_masked_32f_c3_kernel, masked_copy_kernel<float>, copy_masked<c3>);

template <class T>
using copy_kernel = void(const T* src, T* dst, uint32_t n);

// Copies pixels of four channels but leaves the alpha of `dst` alone. `n` counts all samples.
KIT_KERNEL(ruk_copy_8u_ac4_kernel, copy_kernel<uint8_t>, copy_colors);
KIT_KERNEL(ruk_copy_16u_ac4_kernel, copy_kernel<uint16_t>, copy_colors);

// Copies one channel of `n` pixels from or to a plane. Among pixels of several channels, the
// address is that of the channel in the first of them.
KIT_KERNEL(ruk_insert_channel_8u_c4_kernel, copy_kernel<uint8_t>, copy_channel<c1, c4>);
KIT_KERNEL(ruk_extract_channel_8u_c3_kernel, copy_kernel<uint8_t>, copy_channel<c3, c1>);
KIT_KERNEL(ruk_extract_channel_8u_c4_kernel, copy_kernel<uint8_t>, copy_channel<c4, c1>);
KIT_KERNEL(ruk_extract_channel_16u_c3_kernel, copy_kernel<uint16_t>, copy_channel<c3, c1>);
KIT_KERNEL(ruk_extract_channel_16u_c3_kernel_nt, copy_kernel<uint16_t>, copy_channel<c3, c1>);
KIT_KERNEL(ruk_extract_channel_16u_c4_kernel, copy_kernel<uint16_t>, copy_channel<c4, c1>);
KIT_KERNEL(ruk_extract_channel_16u_c4_kernel_nt, copy_kernel<uint16_t>, copy_channel<c4, c1>);
KIT_KERNEL(ruk_extract_channel_32s_c3_kernel, copy_kernel<int32_t>, copy_channel<c3, c1>);
KIT_KERNEL(ruk_extract_channel_32s_c3_kernel_nt, copy_kernel<int32_t>, copy_channel<c3, c1>);
KIT_KERNEL(ruk_extract_channel_32s_c4_kernel, copy_kernel<int32_t>, copy_channel<c4, c1>);
KIT_KERNEL(ruk_extract_channel_32s_c4_kernel_nt, copy_kernel<int32_t>, copy_channel<c4, c1>);

// Splits an image into planes, one for each channel.
template <class T>
using split_kernel = void(const T* src, int srcStep, T* const* planes, int dstStep, uint32_t width,
                          uint32_t height);

KIT_KERNEL(ruk_copy_8u_c3p3_kernel, split_kernel<uint8_t>, split<c3>);
KIT_KERNEL(ruk_copy_8u_c4p4_kernel, split_kernel<uint8_t>, split<c4>);

// Joins such planes.
template <class T>
using join_kernel = void(const T* const* planes, int srcStep, T* dst, int dstStep, uint32_t width,
                         uint32_t height, int nt);

KIT_KERNEL(ruk_copy_8u_p4c4_kernel, join_kernel<uint8_t>, join<c4>);
KIT_KERNEL(ruk_copy_16s_p4c4_kernel, join_kernel<int16_t>, join<c4>);
KIT_KERNEL(ruk_copy_32s_p3c3_kernel, join_kernel<int32_t>, join<c3>);
KIT_KERNEL(ruk_copy_32s_p4c4_kernel, join_kernel<int32_t>, join<c4>);

// Copies the source into the destination, `topBorderHeight` rows down and `leftBorderWidth` pixels
// in, and puts the pixel at `value` all around it.
using border_kernel = void(const uint8_t* src, int srcStep, int srcWidth, int srcHeight,
                           uint8_t* dst, int dstStep, int dstWidth, int dstHeight,
                           int topBorderHeight, int leftBorderWidth, const uint8_t* value);

KIT_KERNEL(ruk_copy_const_border_8u_c3_kernel, border_kernel, const_border<c3>);
KIT_KERNEL(ruk_copy_const_border_8u_c4_kernel, border_kernel, const_border<c4>);
