// Thresholds: one rule for a pixel each, in one frame.
#include "kit/stat/threshold.h"

#include "kit/core/checks.h"
#include "kit/core/level.h"
#include "kit/core/rows.h"
#include "kit/stat/threshold_rules.h"

namespace LEVEL {
namespace {

// The status of checked_map is passed on, so callers need no checks of their own. It takes the
// destination before the source, the reverse of the order here. At level sse2 a step of 101 bytes
// counts as 100 for 16-bit pixels.
template <class T, class Rule>
ruk_status apply(Rule rule, rows<const T> src, rows<T> dst, ruk_size roi) {
  constexpr steps asked = is_baseline ? steps::rounded_down : steps::positive;
  return checked_map<asked>(roi, rule, dst, src);
}

template <class T>
ruk_status two_sided(rows<const T> src, rows<T> dst, ruk_size roi, T low, T low_value, T high,
                     T high_value) {
  // The images are checked ahead of the thresholds, so a call that fails on both reports the
  // image. This check wants positive steps at every level, before apply may round them down.
  if (ruk_status status = check_images<steps::positive>(roi, src, dst)) return status;
  // Equal thresholds are allowed: with both at 5, a 4 becomes `low_value`, 5 stays and 6 becomes
  // `high_value`. In reversed order a pixel could lie beyond both, and the rule has just one value
  // to give it. A threshold that is not a number passes, as its comparison is false.
  if (high < low) return rukStsThresholdErr;
  return apply(replace_outside(low, low_value, high, high_value), src, dst, roi);
}

}  // namespace

// The result is the lesser of pixel and threshold: at 100, a 99 stays and 150 becomes 100.
ruk_status ruk_threshold_gt_16u_c1(const uint16_t* src, int srcStep, uint16_t* dst, int dstStep,
                                   ruk_size roi, uint16_t threshold) {
  return apply(at_most(threshold), rows(src, srcStep), rows(dst, dstStep), roi);
}
ruk_status ruk_threshold_gt_16s_c1(const int16_t* src, int srcStep, int16_t* dst, int dstStep,
                                   ruk_size roi, int16_t threshold) {
  return apply(at_most(threshold), rows(src, srcStep), rows(dst, dstStep), roi);
}
// The greater of the two, compared with sign: at -5, a -7 becomes -5 and 3 stays.
ruk_status ruk_threshold_lt_16s_c1(const int16_t* src, int srcStep, int16_t* dst, int dstStep,
                                   ruk_size roi, int16_t threshold) {
  return apply(at_least(threshold), rows(src, srcStep), rows(dst, dstStep), roi);
}

// The value may lie on either side of the threshold: with threshold 100 and value 0, a 101 becomes
// 0 and 100 stays.
ruk_status ruk_threshold_gt_val_16u_c1(const uint16_t* src, int srcStep, uint16_t* dst, int dstStep,
                                       ruk_size roi, uint16_t threshold, uint16_t value) {
  return apply(replace_above(threshold, value), rows(src, srcStep), rows(dst, dstStep), roi);
}
ruk_status ruk_threshold_lt_val_16u_c1(const uint16_t* src, int srcStep, uint16_t* dst, int dstStep,
                                       ruk_size roi, uint16_t threshold, uint16_t value) {
  return apply(replace_below(threshold, value), rows(src, srcStep), rows(dst, dstStep), roi);
}

// The lower pair is passed on first. All four constants have one type, so an exchange of the pairs
// would still compile.
ruk_status ruk_threshold_lt_val_gt_val_16u_c1(const uint16_t* src, int srcStep, uint16_t* dst,
                                              int dstStep, ruk_size roi, uint16_t thresholdLT,
                                              uint16_t valueLT, uint16_t thresholdGT,
                                              uint16_t valueGT) {
  return two_sided(rows(src, srcStep), rows(dst, dstStep), roi, thresholdLT, valueLT, thresholdGT,
                   valueGT);
}
ruk_status ruk_threshold_lt_val_gt_val_16s_c1(const int16_t* src, int srcStep, int16_t* dst,
                                              int dstStep, ruk_size roi, int16_t thresholdLT,
                                              int16_t valueLT, int16_t thresholdGT,
                                              int16_t valueGT) {
  return two_sided(rows(src, srcStep), rows(dst, dstStep), roi, thresholdLT, valueLT, thresholdGT,
                   valueGT);
}
// A pixel of -0 keeps its sign at a lower threshold of 0, because the two zeros compare as equal
// and the pixel is then copied.
ruk_status ruk_threshold_lt_val_gt_val_32f_c1(const float* src, int srcStep, float* dst,
                                              int dstStep, ruk_size roi, float thresholdLT,
                                              float valueLT, float thresholdGT, float valueGT) {
  return two_sided(rows(src, srcStep), rows(dst, dstStep), roi, thresholdLT, valueLT, thresholdGT,
                   valueGT);
}

}  // namespace LEVEL
