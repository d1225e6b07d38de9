// Statistics of images: each is a reduction.
#include "kit/stat/statistics.h"

#include "kit/arith/unscaled_rules.h"
#include "kit/core/checks.h"
#include "kit/core/level.h"
#include "kit/stat/reduce.h"

namespace LEVEL {
namespace {

// The common path of the functions that reduce one source to one number. The null check comes
// first, so a null result is reported even where the size is wrong too. On an error nothing is
// stored.
template <class Reduction, class Result, class Term, class T>
ruk_status reduced(rows<const T> src, ruk_size roi, Term term, Result* result) {
  if (!result) return rukStsNullPtrErr;
  if (ruk_status status = check_images<steps::any>(roi, src)) return status;
  *result = reduce<Reduction>(roi.width, roi.height, term, src);
  return rukStsNoErr;
}

// `asked` selects how check_images treats the steps. For the unsigned types used here a distance
// fits in T itself, and reading ends early once the highest one, 255 for bytes, has turned up.
template <steps asked, class T>
ruk_status largest_distance(rows<const T> src1, rows<const T> src2, ruk_size roi, double* norm) {
  if (!norm) return rukStsNullPtrErr;
  if (ruk_status status = check_images<asked>(roi, src1, src2)) return status;
  *norm = reduce<greatest<T>>(roi.width, roi.height, distance<T>, src1, src2);
  return rukStsNoErr;
}

// Widened before the product, which may not fit in 32 bits: 65536 * 65536 is 2^32.
double pixel_count(ruk_size roi) { return double(roi.width) * roi.height; }

}  // namespace

ruk_status ruk_max_8u_c1(const uint8_t* src, int srcStep, ruk_size roi, uint8_t* max) {
  return reduced<greatest<uint8_t>>(rows(src, srcStep), roi, itself, max);
}
ruk_status ruk_max_16u_c1(const uint16_t* src, int srcStep, ruk_size roi, uint16_t* max) {
  return reduced<greatest<uint16_t>>(rows(src, srcStep), roi, itself, max);
}
ruk_status ruk_max_16s_c1(const int16_t* src, int srcStep, ruk_size roi, int16_t* max) {
  return reduced<greatest<int16_t>>(rows(src, srcStep), roi, itself, max);
}
ruk_status ruk_min_16s_c1(const int16_t* src, int srcStep, ruk_size roi, int16_t* min) {
  return reduced<least<int16_t>>(rows(src, srcStep), roi, itself, min);
}

ruk_status ruk_sum_8u_c1(const uint8_t* src, int srcStep, ruk_size roi, double* sum) {
  return reduced<sum_of<uint8_t>>(rows(src, srcStep), roi, byte_itself(), sum);
}
// Pieces of 32768 pixels are added in 32 bits, as 32768 * 65535 = 2147450880 still fits, and these
// parts in 64 bits.
ruk_status ruk_sum_16u_c1(const uint16_t* src, int srcStep, ruk_size roi, double* sum) {
  return reduced<sum_of<uint16_t>>(rows(src, srcStep), roi, itself, sum);
}
ruk_status ruk_mean_16s_c1(const int16_t* src, int srcStep, ruk_size roi, double* mean) {
  const ruk_status status = reduced<sum_of<int16_t>>(rows(src, srcStep), roi, itself, mean);
  // Until here *mean holds the sum. After an error it must not be touched, as the pointer may be
  // the null that was refused.
  if (!status) *mean /= pixel_count(roi);
  return status;
}

ruk_status ruk_norm_diff_inf_8u_c1(const uint8_t* src1, int src1Step, const uint8_t* src2,
                                   int src2Step, ruk_size roi, double* norm) {
  return largest_distance<steps::positive>(rows(src1, src1Step), rows(src2, src2Step), roi, norm);
}
ruk_status ruk_norm_diff_inf_16u_c1(const uint16_t* src1, int src1Step, const uint16_t* src2,
                                    int src2Step, ruk_size roi, double* norm) {
  return largest_distance<steps::positive_before_size>(rows(src1, src1Step), rows(src2, src2Step),
                                                       roi, norm);
}

ruk_status ruk_mean_std_dev_8u_c1(const uint8_t* src, int srcStep, ruk_size roi, double* mean,
                                  double* stdDev) {
  const rows from(src, srcStep);
  if (ruk_status status = check_images<steps::covering>(roi, from)) return status;
  const auto [sum, squares] = sum_and_squares(from, roi);
  const double count = pixel_count(roi);
  const double average = sum / count;
  if (mean) *mean = average;
  // The variance is the mean of the squares less the square of the mean: pixels 1 and 3 give 10 /
  // 2 - 2 * 2 = 1. Where the pixels hardly differ, rounding may leave a value just below 0, whose
  // root would be NaN; hence the absolute value.
  if (stdDev) {
    *stdDev = __builtin_sqrt(__builtin_fabs(multiply_add(-average, average, squares / count)));
  }
  return rukStsNoErr;
}

}  // namespace LEVEL
