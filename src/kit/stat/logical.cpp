// Bitwise operations: one rule for a pixel each, in one frame.
#include "kit/stat/logical.h"

#include "kit/core/checks.h"
#include "kit/core/move.h"
#include "kit/core/rows.h"

namespace LEVEL {
namespace {

constexpr steps asked = steps::positive_before_size;

constexpr auto bit_and = [](auto a, auto b) { return a & b; };

template <class T>
auto xor_with(T value) {
  return [=](T x) { return x ^ value; };
}

// A product, because the compiler would widen the lanes for a shift by a variable.
template <class T>
auto shift_left(uint32_t shift) {
  const T factor = T(1) << shift;
  return [=](T x) { return T(x * factor); };
}

}  // namespace

ruk_status ruk_and_8u_c1(const uint8_t* src1, int src1Step, const uint8_t* src2, int src2Step,
                         uint8_t* dst, int dstStep, ruk_size roi) {
  return checked_map<asked>(roi, bit_and, rows(dst, dstStep), rows(src1, src1Step),
                            rows(src2, src2Step));
}

ruk_status ruk_xor_c_8u_c1(const uint8_t* src, int srcStep, uint8_t value, uint8_t* dst,
                           int dstStep, ruk_size roi) {
  return checked_map<asked>(roi, xor_with(value), rows(dst, dstStep), rows(src, srcStep));
}
ruk_status ruk_xor_c_16u_c1(const uint16_t* src, int srcStep, uint16_t value, uint16_t* dst,
                            int dstStep, ruk_size roi) {
  return checked_map<asked>(roi, xor_with(value), rows(dst, dstStep), rows(src, srcStep));
}

ruk_status ruk_lshift_c_16u_c1(const uint16_t* src, int srcStep, uint32_t shift, uint16_t* dst,
                               int dstStep, ruk_size roi) {
  const rows from(src, srcStep);
  const rows to(dst, dstStep);
  if (shift < 16) return checked_map<asked>(roi, shift_left<uint16_t>(shift), to, from);
  if (ruk_status status = check_images<asked>(roi, from, to)) return status;
  return ruk_set_16u_c1(0, dst, dstStep, roi);
}

}  // namespace LEVEL
