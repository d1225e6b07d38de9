// The float functions that are one operation of the processor for each element.
#include "kit/arith/floats.h"

#include "kit/core/checks.h"
#include "kit/core/level.h"
#include "kit/core/move.h"
#include "kit/core/rows.h"

namespace LEVEL {

// Applies one arithmetic rule to each element of an image or a vector. Most functions hand the
// rule to checked_map, with the destination before the sources. A vector goes there as a single
// row, so its step of 0 never has to lead to a second one. Vector forms with a constant first look
// for values that need only a copy or a fill, and division by a constant becomes multiplication by
// its reciprocal.
ruk_status ruk_add_c_32f_c1(const float* src, int srcStep, float value, float* dst, int dstStep,
                            ruk_size roi) {
  const auto rule = [=](float x) { return x + value; };
  return checked_map<steps::any>(roi, rule, rows(dst, dstStep), rows(src, srcStep));
}

// Takes no shortcuts: with a value of 0 an infinite element gives NaN here, where ruk_mul_c_32f
// writes 0.
ruk_status ruk_mul_c_32f_c1(const float* src, int srcStep, float value, float* dst, int dstStep,
                            ruk_size roi) {
  const auto rule = [=](float x) { return x * value; };
  return checked_map<steps::any>(roi, rule, rows(dst, dstStep), rows(src, srcStep));
}

ruk_status ruk_mul_32f_c1(const float* src1, int src1Step, const float* src2, int src2Step,
                          float* dst, int dstStep, ruk_size roi) {
  const auto rule = [](float a, float b) { return a * b; };
  return checked_map<steps::any>(roi, rule, rows(dst, dstStep), rows(src1, src1Step),
                                 rows(src2, src2Step));
}

// The images are checked first, so their error goes before that of a zero divisor. The reciprocal
// is rounded before the product is: dividing by 4 is exact through 0.25, but by 3 the last bit may
// differ from a direct quotient.
ruk_status ruk_div_c_32f_c1(const float* src, int srcStep, float value, float* dst, int dstStep,
                            ruk_size roi) {
  if (ruk_status status =
          check_images<steps::positive>(roi, rows(src, srcStep), rows(dst, dstStep))) {
    return status;
  }
  if (value == 0) return rukStsDivByZeroErr;
  return ruk_mul_c_32f_c1(src, srcStep, 1 / value, dst, dstStep, roi);
}

// The rule is the same at every level, but has_wide_floats decides which steps are accepted.
ruk_status ruk_sqr_32f_c1(const float* src, int srcStep, float* dst, int dstStep, ruk_size roi) {
  constexpr steps asked = has_wide_floats ? steps::positive : steps::rounded_down;
  const auto rule = [](float x) { return x * x; };
  return checked_map<asked>(roi, rule, rows(dst, dstStep), rows(src, srcStep));
}

// srcDst is both the destination and the last source, so the rule gets the old element as its sum:
// 2, 3 and an old 10 give 16.
ruk_status ruk_add_product_32f_c1_ip(const float* src1, int src1Step, const float* src2,
                                     int src2Step, float* srcDst, int srcDstStep, ruk_size roi) {
  const auto rule = [](float a, float b, float sum) { return multiply_add(a, b, sum); };
  return checked_map<steps::covering>(roi, rule, rows(srcDst, srcDstStep), rows(src1, src1Step),
                                      rows(src2, src2Step), rows<const float>(srcDst, srcDstStep));
}

ruk_status ruk_add_c_32f(const float* src, float value, float* dst, int len) {
  // A copy keeps an element of -0, which adding +0 would turn into +0.
  if (value == 0) return ruk_copy_32f(src, dst, len);
  return ruk_add_c_32f_c1(src, 0, value, dst, 0, {len, 1});
}

ruk_status ruk_sub_c_32f(const float* src, float value, float* dst, int len) {
  if (value == 0) return ruk_copy_32f(src, dst, len);
  const auto rule = [=](float x) { return x - value; };
  return checked_map<steps::any>({len, 1}, rule, rows(dst, 0), rows(src, 0));
}

ruk_status ruk_mul_c_32f(const float* src, float value, float* dst, int len) {
  if (value == 1) return ruk_copy_32f(src, dst, len);
  // The fill never sees src, so its null test is made here. Infinite and NaN elements become 0
  // too.
  if (value == 0) return src ? ruk_set_32f(0, dst, len) : rukStsNullPtrErr;
  return ruk_mul_c_32f_c1(src, 0, value, dst, 0, {len, 1});
}

// An infinite value has the reciprocal 0, so ruk_mul_c_32f then fills the destination with zeros,
// and a value of 1 ends as a copy.
ruk_status ruk_div_c_32f(const float* src, float value, float* dst, int len) {
  if (ruk_status status = check_vectors(len, src, dst)) return status;
  if (value == 0) return rukStsDivByZeroErr;
  return ruk_mul_c_32f(src, 1 / value, dst, len);
}

ruk_status ruk_add_32f(const float* src1, const float* src2, float* dst, int len) {
  const auto rule = [](float a, float b) { return a + b; };
  return checked_map<steps::any>({len, 1}, rule, rows(dst, 0), rows(src1, 0), rows(src2, 0));
}

ruk_status ruk_mul_32f(const float* src1, const float* src2, float* dst, int len) {
  return ruk_mul_32f_c1(src1, 0, src2, 0, dst, 0, {len, 1});
}

ruk_status ruk_abs_32f(const float* src, float* dst, int len) {
  const auto rule = [](float x) { return __builtin_fabsf(x); };
  return checked_map<steps::any>({len, 1}, rule, rows(dst, 0), rows(src, 0));
}

// src serves as both factors, so the checks are those of ruk_mul_32f and not the stricter choice
// of steps in ruk_sqr_32f_c1.
ruk_status ruk_sqr_32f(const float* src, float* dst, int len) {
  return ruk_mul_32f(src, src, dst, len);
}

}  // namespace LEVEL
