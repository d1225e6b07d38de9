// Bitwise kernels. Addresses and steps may be odd, and `dst` may be a source. Each channel has its
// own constant, passed by address; only one-channel images take theirs by value. The alpha of an
// ac4 image has none, and is not touched.
#pragma once

#include <cstdint>

#include "kit/core/kernel.h"

// An image and constants, which come first.
template <class T, class Constant = const T*>
using logical_c_kernel = void(Constant value, const T* src, int srcStep, T* dst, int dstStep,
                              uint32_t width, uint32_t height);
// Here the constant is the number itself, so these kernels cannot be called through the pointer
// type of the other layouts.
template <class T>
using logical_c1_kernel = logical_c_kernel<T, T>;

// Keeps the bits that are set in the constant: 0xB6 with 0x0F gives 0x06. 0xFF changes nothing and
// 0 clears the pixel.
KIT_KERNEL(ruk_and_c_8u_c1_kernel, logical_c1_kernel<uint8_t>, constant_first<c1, bit_and>);
// Reads three constants, in channel order: 0xFF, 0x00 and 0x0F turn the pixel 0x12, 0x34, 0x56
// into 0x12, 0x00, 0x06.
KIT_KERNEL(ruk_and_c_8u_c3_kernel, logical_c_kernel<uint8_t>, constant_first<c3, bit_and>);
// The fourth channel is treated like the others, so four constants must be readable.
KIT_KERNEL(ruk_and_c_8u_c4_kernel, logical_c_kernel<uint8_t>, constant_first<c4, bit_and>);
// Three constants are enough here. If `dst` is another image, its alpha stays what it was and is
// not copied from the source.
KIT_KERNEL(ruk_and_c_8u_ac4_kernel, logical_c_kernel<uint8_t>, constant_first<ac4, bit_and>);
// Sets the bits that are set in the constant: 0xB6 with 0x0F gives 0xBF, and 0 changes nothing.
KIT_KERNEL(ruk_or_c_8u_c1_kernel, logical_c1_kernel<uint8_t>, constant_first<c1, bit_or>);
KIT_KERNEL(ruk_or_c_8u_c3_kernel, logical_c_kernel<uint8_t>, constant_first<c3, bit_or>);
KIT_KERNEL(ruk_or_c_8u_c4_kernel, logical_c_kernel<uint8_t>, constant_first<c4, bit_or>);
KIT_KERNEL(ruk_or_c_8u_ac4_kernel, logical_c_kernel<uint8_t>, constant_first<ac4, bit_or>);
// Flips the bits that are set in the constant: 0xB6 with 0x0F gives 0xB9, and a second pass
// restores 0xB6. 0xFF inverts the pixel.
KIT_KERNEL(ruk_xor_c_8u_c1_kernel, logical_c1_kernel<uint8_t>, constant_first<c1, bit_xor>);
KIT_KERNEL(ruk_xor_c_8u_c3_kernel, logical_c_kernel<uint8_t>, constant_first<c3, bit_xor>);
KIT_KERNEL(ruk_xor_c_8u_c4_kernel, logical_c_kernel<uint8_t>, constant_first<c4, bit_xor>);
KIT_KERNEL(ruk_xor_c_8u_ac4_kernel, logical_c_kernel<uint8_t>, constant_first<ac4, bit_xor>);
// The constants are as wide as the pixels, so a mask covers both bytes: 0x1234 with 0x00FF gives
// 0x0034. The width still counts pixels, but steps are in bytes: a row of 100 pixels takes 200 of
// them in this layout and 600 in c3.
KIT_KERNEL(ruk_and_c_16u_c1_kernel, logical_c1_kernel<uint16_t>, constant_first<c1, bit_and>);
KIT_KERNEL(ruk_and_c_16u_c3_kernel, logical_c_kernel<uint16_t>, constant_first<c3, bit_and>);
KIT_KERNEL(ruk_and_c_16u_c4_kernel, logical_c_kernel<uint16_t>, constant_first<c4, bit_and>);
KIT_KERNEL(ruk_and_c_16u_ac4_kernel, logical_c_kernel<uint16_t>, constant_first<ac4, bit_and>);
KIT_KERNEL(ruk_or_c_16u_c1_kernel, logical_c1_kernel<uint16_t>, constant_first<c1, bit_or>);
KIT_KERNEL(ruk_or_c_16u_c3_kernel, logical_c_kernel<uint16_t>, constant_first<c3, bit_or>);
KIT_KERNEL(ruk_or_c_16u_c4_kernel, logical_c_kernel<uint16_t>, constant_first<c4, bit_or>);
KIT_KERNEL(ruk_or_c_16u_ac4_kernel, logical_c_kernel<uint16_t>, constant_first<ac4, bit_or>);
// To invert a 16-bit pixel the constant must be 0xFFFF; 0x00FF flips the low byte only, and 0x1234
// becomes 0x12CB.
KIT_KERNEL(ruk_xor_c_16u_c1_kernel, logical_c1_kernel<uint16_t>, constant_first<c1, bit_xor>);
KIT_KERNEL(ruk_xor_c_16u_c3_kernel, logical_c_kernel<uint16_t>, constant_first<c3, bit_xor>);
KIT_KERNEL(ruk_xor_c_16u_c4_kernel, logical_c_kernel<uint16_t>, constant_first<c4, bit_xor>);
KIT_KERNEL(ruk_xor_c_16u_ac4_kernel, logical_c_kernel<uint16_t>, constant_first<ac4, bit_xor>);

// Two images.
template <class T>
using logical_kernel = void(const T* src1, int src1Step, const T* src2, int src2Step, T* dst,
                            int dstStep, uint32_t width, uint32_t height);

// Each image has its own step, so the two sources may have different padding. As the operation is
// the same for all elements, images of more channels without a separate alpha can use this kernel
// with their width multiplied by the channels.
KIT_KERNEL(ruk_and_8u_c1_kernel, logical_kernel<uint8_t>, two_images<c1, bit_and>);
// The alpha of neither source reaches `dst`, which keeps its own.
KIT_KERNEL(ruk_and_8u_ac4_kernel, logical_kernel<uint8_t>, two_images<ac4, bit_and>);
KIT_KERNEL(ruk_or_8u_c1_kernel, logical_kernel<uint8_t>, two_images<c1, bit_or>);
KIT_KERNEL(ruk_or_8u_ac4_kernel, logical_kernel<uint8_t>, two_images<ac4, bit_or>);
KIT_KERNEL(ruk_xor_8u_c1_kernel, logical_kernel<uint8_t>, two_images<c1, bit_xor>);
KIT_KERNEL(ruk_xor_8u_ac4_kernel, logical_kernel<uint8_t>, two_images<ac4, bit_xor>);
KIT_KERNEL(ruk_and_16u_c1_kernel, logical_kernel<uint16_t>, two_images<c1, bit_and>);
KIT_KERNEL(ruk_and_16u_ac4_kernel, logical_kernel<uint16_t>, two_images<ac4, bit_and>);
KIT_KERNEL(ruk_or_16u_c1_kernel, logical_kernel<uint16_t>, two_images<c1, bit_or>);
KIT_KERNEL(ruk_or_16u_ac4_kernel, logical_kernel<uint16_t>, two_images<ac4, bit_or>);
KIT_KERNEL(ruk_xor_16u_c1_kernel, logical_kernel<uint16_t>, two_images<c1, bit_xor>);
KIT_KERNEL(ruk_xor_16u_ac4_kernel, logical_kernel<uint16_t>, two_images<ac4, bit_xor>);

// Shifts, whose counts come last. Any count is served: after 16 or more nothing is left of a pixel
// but, in a signed one shifted to the right, its sign. The uniform kernels shift all channels by
// the first count, and read no other.
template <class T, class Count = const uint32_t*>
using shift_kernel = void(const T* src, int srcStep, T* dst, int dstStep, uint32_t width,
                          uint32_t height, Count shift);
// The count is a number here and an address in the other layouts. It has 32 bits whatever the
// pixel type is.
template <class T>
using shift_c1_kernel = shift_kernel<T, uint32_t>;

// Zeros enter from the right and high bits are lost: 0x1234 shifted by 4 gives 0x2340.
KIT_KERNEL(ruk_lshift_c_16u_c1_kernel, shift_c1_kernel<uint16_t>, constant_last<c1, shift_left>);
// Counts may differ between channels: 0, 4 and 16 turn three channels of 0x1234 into 0x1234,
// 0x2340 and 0.
KIT_KERNEL(ruk_lshift_c_16u_c3_kernel, shift_kernel<uint16_t>, constant_last<c3, shift_left>);
KIT_KERNEL(ruk_lshift_c_16u_c4_kernel, shift_kernel<uint16_t>, constant_last<c4, shift_left>);
KIT_KERNEL(ruk_lshift_c_16u_ac4_kernel, shift_kernel<uint16_t>, constant_last<ac4, shift_left>);
// The count is still passed by address, but a single one is enough, where the kernel above needs
// one for each colour channel.
KIT_KERNEL(ruk_lshift_c_16u_ac4_uniform_kernel, shift_kernel<uint16_t>, uniform<ac4, shift_left>);
// Zeros enter from the left, as the pixels are unsigned: 0xF234 shifted by 4 gives 0x0F23.
KIT_KERNEL(ruk_rshift_c_16u_c1_kernel, shift_c1_kernel<uint16_t>, constant_last<c1, shift_right>);
KIT_KERNEL(ruk_rshift_c_16u_c3_kernel, shift_kernel<uint16_t>, constant_last<c3, shift_right>);
KIT_KERNEL(ruk_rshift_c_16u_c4_kernel, shift_kernel<uint16_t>, constant_last<c4, shift_right>);
KIT_KERNEL(ruk_rshift_c_16u_ac4_kernel, shift_kernel<uint16_t>, constant_last<ac4, shift_right>);
KIT_KERNEL(ruk_rshift_c_16u_ac4_uniform_kernel, shift_kernel<uint16_t>, uniform<ac4, shift_right>);
// Copies of the sign enter from the left, so the result is rounded down and not towards zero: -5
// shifted by 1 gives -3. Unsigned kernels on the same bits would make negative pixels large
// positive ones.
KIT_KERNEL(ruk_rshift_c_16s_c1_kernel, shift_c1_kernel<int16_t>, constant_last<c1, shift_right>);
KIT_KERNEL(ruk_rshift_c_16s_c3_kernel, shift_kernel<int16_t>, constant_last<c3, shift_right>);
KIT_KERNEL(ruk_rshift_c_16s_c4_kernel, shift_kernel<int16_t>, constant_last<c4, shift_right>);
KIT_KERNEL(ruk_rshift_c_16s_ac4_kernel, shift_kernel<int16_t>, constant_last<ac4, shift_right>);
// With a first count of 16 or more, each colour channel becomes -1 where it was negative and 0
// elsewhere.
KIT_KERNEL(ruk_rshift_c_16s_ac4_uniform_kernel, shift_kernel<int16_t>, uniform<ac4, shift_right>);
