// Absolute values and differences, and extremes: each is one rule over the pixels.
#include "kit/arith/unscaled.h"

#include "kit/arith/unscaled_rules.h"
#include "kit/core/checks.h"
#include "kit/core/level.h"
#include "kit/core/rounding.h"
#include "kit/core/rows.h"

namespace LEVEL {

// Swapping the sources changes nothing: 3 and 10 give 7 either way. The largest difference,
// between 0 and 255, still fits a byte, so there is no scale to pass.
ruk_status ruk_abs_diff_8u_c1(const uint8_t* src1, int src1Step, const uint8_t* src2, int src2Step,
                              uint8_t* dst, int dstStep, ruk_size roi) {
  return checked_map<steps::covering>(roi, distance<uint8_t>, rows(dst, dstStep),
                                      rows(src1, src1Step), rows(src2, src2Step));
}

ruk_status ruk_abs_diff_16u_c1(const uint16_t* src1, int src1Step, const uint16_t* src2,
                               int src2Step, uint16_t* dst, int dstStep, ruk_size roi) {
  return checked_map<steps::covering>(roi, distance<uint16_t>, rows(dst, dstStep),
                                      rows(src1, src1Step), rows(src2, src2Step));
}

ruk_status ruk_abs_diff_c_16u_c1(const uint16_t* src, int srcStep, uint16_t* dst, int dstStep,
                                 ruk_size roi, int32_t value) {
  // The constant is brought into the range of a pixel once, before the loop, so the difference is
  // taken from the nearest value a pixel can have. With 70000 it becomes 65535, and a pixel of
  // 65530 gives 5, not 4470; with -5 it becomes 0, and pixels stay as they are.
  const auto rule = [origin = saturate<uint16_t>(value)](uint16_t x) {
    return distance<uint16_t>(x, origin);
  };
  return checked_map<steps::covering>(roi, rule, rows(dst, dstStep), rows(src, srcStep));
}

ruk_status ruk_abs_16s_c1(const int16_t* src, int srcStep, int16_t* dst, int dstStep,
                          ruk_size roi) {
  // As for the 16-bit roots, steps must be positive, and odd ones are rounded down.
  return checked_map<steps::rounded_down>(roi, magnitude<int16_t>, rows(dst, dstStep),
                                          rows(src, srcStep));
}

ruk_status ruk_min_every_8u_c1_ip(const uint8_t* src, int srcStep, uint8_t* srcDst, int srcDstStep,
                                  ruk_size roi) {
  const auto rule = [](uint8_t a, uint8_t b) { return min(a, b); };
  // The destination is passed a second time, as a read-only source. That works in place because a
  // result depends only on the two pixels at its own position.
  return checked_map<steps::positive>(roi, rule, rows(srcDst, srcDstStep), rows(src, srcStep),
                                      rows<const uint8_t>(srcDst, srcDstStep));
}

ruk_status ruk_max_every_8u_c1_ip(const uint8_t* src, int srcStep, uint8_t* srcDst, int srcDstStep,
                                  ruk_size roi) {
  // The greater pixel replaces the one in `srcDst`, so repeated calls with different sources
  // gather a running maximum there: 7, then 4, then 9 leave 9.
  const auto rule = [](uint8_t a, uint8_t b) { return max(a, b); };
  return checked_map<steps::positive>(roi, rule, rows(srcDst, srcDstStep), rows(src, srcStep),
                                      rows<const uint8_t>(srcDst, srcDstStep));
}

}  // namespace LEVEL
