// What the kernels of fixed masks hand each other: the elements of their row buffers, and the types
// of the functions that load and finish them.
#pragma once

#include <cstdint>

template <class Sum, class Slope>
struct mask_buffers {
  using sum = Sum;
  using slope = Slope;
};
template <class T>
struct mask_buffers_of;
template <>
struct mask_buffers_of<uint8_t> : mask_buffers<uint16_t, int16_t> {};
template <>
struct mask_buffers_of<int8_t> : mask_buffers<int16_t, int16_t> {};
template <>
struct mask_buffers_of<int16_t> : mask_buffers<uint32_t, int32_t> {};
template <>
struct mask_buffers_of<float> : mask_buffers<float, float> {};

// What sums of pixels need. Those of 16s images are raised by 32768 for each pixel.
template <class T>
using mask_sum = typename mask_buffers_of<T>::sum;

// The same where some pixels are subtracted: nothing is raised.
template <class T>
using mask_slope = typename mask_buffers_of<T>::slope;

// Sums rows of the source, `step` bytes apart, into a buffer.
template <class T, class Buffer>
using ruk_fixed_row_loader = void(const T* src, Buffer* buffer, int count, int step);

// Finishes a row from a buffer.
template <class Buffer, class D>
using ruk_fixed_row_kernel = void(const Buffer* buffer, D* dst, int count);

// The same for masks that weigh the centre against the sum of all pixels. `centre` is the middle
// source row, from the first pixel of the result on.
template <class T, class Buffer, class D>
using ruk_fixed_centre_row_kernel = void(const T* centre, const Buffer* buffer, D* dst, int count);

// A whole image, from the first pixel of the result on.
template <class T>
using mask_region = void(const T* src, int srcStep, T* dst, int dstStep, int width, int height);
