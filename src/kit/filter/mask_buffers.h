// The elements of the rows that the kernels of fixed masks hand each other.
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
