// Threshold kernels. Addresses and steps may be odd, and `dst` may be `src`. Each channel has its
// own constants, passed by address; only those of one-channel integer images come by value. The
// alpha of an ac4 image has none, and is not touched.
#pragma once

#include <cstdint>

#include "kit/core/kernel.h"

// hinted<Kernel> has one more argument, which says whether stores past the caches would pay. No
// kernel heeds it.
template <class Kernel>
struct with_hint;
template <class... Arguments>
struct with_hint<void(Arguments...)> {
  using type = void(Arguments..., int nonTemporal);
};
template <class Kernel>
using hinted = typename with_hint<Kernel>::type;

// The lesser of pixel and threshold if `greater` is not 0, else the greater one. Where they are
// equal or one is not a number, the threshold.
template <class T, class Constant = const T*>
using threshold_kernel = void(const T* src, int srcStep, T* dst, int dstStep, int width, int height,
                              Constant threshold, int greater);
template <class T>
using threshold_c1_kernel = threshold_kernel<T, T>;

KIT_KERNEL(ruk_threshold_8u_c1_kernel, threshold_c1_kernel<uint8_t>, limit<c1>);
KIT_KERNEL(ruk_threshold_8u_c3_kernel, threshold_kernel<uint8_t>, limit<c3>);
KIT_KERNEL(ruk_threshold_8u_ac4_kernel, threshold_kernel<uint8_t>, limit<ac4>);
KIT_KERNEL(ruk_threshold_16u_c1_kernel, hinted<threshold_c1_kernel<uint16_t>>, limit<c1>);
KIT_KERNEL(ruk_threshold_16u_c3_kernel, hinted<threshold_kernel<uint16_t>>, limit<c3>);
KIT_KERNEL(ruk_threshold_16u_ac4_kernel, threshold_kernel<uint16_t>, limit<ac4>);
KIT_KERNEL(ruk_threshold_16s_c1_kernel, threshold_c1_kernel<int16_t>, limit<c1>);
KIT_KERNEL(ruk_threshold_16s_c3_kernel, threshold_kernel<int16_t>, limit<c3>);
KIT_KERNEL(ruk_threshold_16s_ac4_kernel, threshold_kernel<int16_t>, limit<ac4>);
KIT_KERNEL(ruk_threshold_32f_c1_kernel, threshold_kernel<float>, limit<c1>);
KIT_KERNEL(ruk_threshold_32f_c3_kernel, threshold_kernel<float>, limit<c3>);
KIT_KERNEL(ruk_threshold_32f_ac4_kernel, threshold_kernel<float>, limit<ac4>);

// `value` replaces the pixels above the threshold if `greater` is not 0, else those below it. Where
// one of the two is not a number, the pixel counts as below.
template <class T, class Constant = const T*>
using replace_kernel = void(const T* src, int srcStep, T* dst, int dstStep, int width, int height,
                            Constant threshold, Constant value, int greater);
template <class T>
using replace_c1_kernel = replace_kernel<T, T>;

KIT_KERNEL(ruk_threshold_val_8u_c1_kernel, replace_c1_kernel<uint8_t>, beyond<c1>);
KIT_KERNEL(ruk_threshold_val_8u_c3_kernel, replace_kernel<uint8_t>, beyond<c3>);
KIT_KERNEL(ruk_threshold_val_8u_ac4_kernel, replace_kernel<uint8_t>, beyond<ac4>);
KIT_KERNEL(ruk_threshold_val_16u_c1_kernel, hinted<replace_c1_kernel<uint16_t>>, beyond<c1>);
KIT_KERNEL(ruk_threshold_val_16u_c3_kernel, hinted<replace_kernel<uint16_t>>, beyond<c3>);
KIT_KERNEL(ruk_threshold_val_16u_ac4_kernel, replace_kernel<uint16_t>, beyond<ac4>);
KIT_KERNEL(ruk_threshold_val_16s_c1_kernel, replace_c1_kernel<int16_t>, beyond<c1>);
KIT_KERNEL(ruk_threshold_val_16s_c3_kernel, replace_kernel<int16_t>, beyond<c3>);
KIT_KERNEL(ruk_threshold_val_16s_ac4_kernel, replace_kernel<int16_t>, beyond<ac4>);
KIT_KERNEL(ruk_threshold_val_32f_c1_kernel, replace_kernel<float>, beyond<c1>);
KIT_KERNEL(ruk_threshold_val_32f_c3_kernel, replace_kernel<float>, beyond<c3>);
KIT_KERNEL(ruk_threshold_val_32f_ac4_kernel, replace_kernel<float>, beyond<ac4>);

// The same for one side, which the name says.
template <class T>
using one_sided_kernel = void(const T* src, int srcStep, T* dst, int dstStep, int width, int height,
                              const T* threshold, const T* value);

KIT_KERNEL(ruk_threshold_gt_val_8u_c4_kernel, one_sided_kernel<uint8_t>, above<c4>);
KIT_KERNEL(ruk_threshold_gt_val_16u_c4_kernel, hinted<one_sided_kernel<uint16_t>>, above<c4>);
KIT_KERNEL(ruk_threshold_gt_val_16s_c4_kernel, one_sided_kernel<int16_t>, above<c4>);
KIT_KERNEL(ruk_threshold_gt_val_32f_c4_kernel, one_sided_kernel<float>, above<c4>);
KIT_KERNEL(ruk_threshold_lt_val_8u_c4_kernel, one_sided_kernel<uint8_t>, below<c4>);
KIT_KERNEL(ruk_threshold_lt_val_16u_c4_kernel, hinted<one_sided_kernel<uint16_t>>, below<c4>);
KIT_KERNEL(ruk_threshold_lt_val_16s_c4_kernel, one_sided_kernel<int16_t>, below<c4>);
KIT_KERNEL(ruk_threshold_lt_val_32f_c4_kernel, one_sided_kernel<float>, below<c4>);

// Both sides at once, the upper pair first. Where the thresholds are reversed, a pixel that is both
// above and below becomes the bitwise or of the two values.
template <class T, class Constant = const T*>
using two_sided_kernel = void(const T* src, int srcStep, T* dst, int dstStep, int width, int height,
                              Constant thresholdGT, Constant valueGT, Constant thresholdLT,
                              Constant valueLT);
template <class T>
using two_sided_c1_kernel = two_sided_kernel<T, T>;

KIT_KERNEL(ruk_threshold_lt_val_gt_val_8u_c1_kernel, two_sided_c1_kernel<uint8_t>, outside<c1>);
KIT_KERNEL(ruk_threshold_lt_val_gt_val_8u_c3_kernel, two_sided_kernel<uint8_t>, outside<c3>);
KIT_KERNEL(ruk_threshold_lt_val_gt_val_8u_ac4_kernel, two_sided_kernel<uint8_t>, outside<ac4>);
KIT_KERNEL(ruk_threshold_lt_val_gt_val_16u_c1_kernel, hinted<two_sided_c1_kernel<uint16_t>>,
           outside<c1>);
KIT_KERNEL(ruk_threshold_lt_val_gt_val_16u_c3_kernel, hinted<two_sided_kernel<uint16_t>>,
           outside<c3>);
KIT_KERNEL(ruk_threshold_lt_val_gt_val_16u_ac4_kernel, two_sided_kernel<uint16_t>, outside<ac4>);
KIT_KERNEL(ruk_threshold_lt_val_gt_val_16s_c1_kernel, two_sided_c1_kernel<int16_t>, outside<c1>);
KIT_KERNEL(ruk_threshold_lt_val_gt_val_16s_c3_kernel, two_sided_kernel<int16_t>, outside<c3>);
KIT_KERNEL(ruk_threshold_lt_val_gt_val_16s_ac4_kernel, two_sided_kernel<int16_t>, outside<ac4>);
KIT_KERNEL(ruk_threshold_lt_val_gt_val_32f_c1_kernel, two_sided_kernel<float>, outside<c1>);
KIT_KERNEL(ruk_threshold_lt_val_gt_val_32f_c3_kernel, two_sided_kernel<float>, outside<c3>);
KIT_KERNEL(ruk_threshold_lt_val_gt_val_32f_ac4_kernel, two_sided_kernel<float>, outside<ac4>);
