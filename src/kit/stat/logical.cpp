// Bitwise operations and comparisons: one rule for a pixel each, in one frame.
#include "kit/stat/logical.h"

#include "kit/core/checks.h"
#include "kit/core/move.h"
#include "kit/core/rows.h"
#include "kit/stat/logical_rules.h"

namespace LEVEL {
namespace {

// Each function wraps its addresses and steps as rows and hands `checked_map` a rule for one
// pixel, with the same demand on steps throughout. A constant is bound into the rule beforehand.
// Two cases leave this path, a shift that empties the pixel and an unknown comparison, and they
// call the check themselves so that bad arguments are still reported.
constexpr steps asked = steps::positive_before_size;

}  // namespace

ruk_status ruk_and_8u_c1(const uint8_t* src1, int src1Step, const uint8_t* src2, int src2Step,
                         uint8_t* dst, int dstStep, ruk_size roi) {
  return checked_map<asked>(roi, bit_and, rows(dst, dstStep), rows(src1, src1Step),
                            rows(src2, src2Step));
}

ruk_status ruk_and_c_8u_c1(const uint8_t* src, int srcStep, uint8_t value, uint8_t* dst,
                           int dstStep, ruk_size roi) {
  return checked_map<asked>(roi, with<bit_and>(value), rows(dst, dstStep), rows(src, srcStep));
}
ruk_status ruk_xor_c_8u_c1(const uint8_t* src, int srcStep, uint8_t value, uint8_t* dst,
                           int dstStep, ruk_size roi) {
  return checked_map<asked>(roi, with<bit_xor>(value), rows(dst, dstStep), rows(src, srcStep));
}
ruk_status ruk_xor_c_16u_c1(const uint16_t* src, int srcStep, uint16_t value, uint16_t* dst,
                            int dstStep, ruk_size roi) {
  return checked_map<asked>(roi, with<bit_xor>(value), rows(dst, dstStep), rows(src, srcStep));
}

ruk_status ruk_lshift_c_16u_c1(const uint16_t* src, int srcStep, uint32_t shift, uint16_t* dst,
                               int dstStep, ruk_size roi) {
  const rows from(src, srcStep);
  const rows to(dst, dstStep);
  // Counts up to 15 are done by the rule; from 16 on the result is known without reading the
  // source.
  if (shift < 16) return checked_map<asked>(roi, with<shift_left>(shift), to, from);
  // The fill below is not given the source, so this is where both images are checked together.
  if (ruk_status status = check_images<asked>(roi, from, to)) return status;
  return ruk_set_16u_c1(0, dst, dstStep, roi);
}

ruk_status ruk_compare_c_8u_c1(const uint8_t* src, int srcStep, uint8_t value, uint8_t* dst,
                               int dstStep, ruk_size roi, ruk_compare_op op) {
  const rows from(src, srcStep);
  const rows to(dst, dstStep);
  // The range test relies on the operations being numbered without gaps.
  if (op < ruk_cmp_less || op > ruk_cmp_greater) return check_images<asked>(roi, from, to);
  // Three answers, chosen once, serve all five operations; they rely on the order of the
  // enumerators. For `ruk_cmp_greater_eq` and a value of 10, the pixels 9, 10 and 11 give 0, 0xFF
  // and 0xFF.
  const uint8_t below = op < ruk_cmp_eq ? 0xFF : 0;
  const uint8_t equal = op != ruk_cmp_less && op != ruk_cmp_greater ? 0xFF : 0;
  const uint8_t above = op > ruk_cmp_eq ? 0xFF : 0;
  const auto rule = [=](uint8_t x) { return x < value ? below : x == value ? equal : above; };
  return checked_map<asked>(roi, rule, to, from);
}

}  // namespace LEVEL
