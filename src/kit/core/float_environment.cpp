// Reads and writes the control and status words of the floating-point units.
#include "kit/core/float_environment.h"

#include <bit>

#include "kit/core/control.h"
#include "platform/platform.h"

namespace {

// In the order of their bits in the x87 unit's own words.
constexpr ruk_fp_status exceptions[] = {ruk_fp_invalid,  ruk_fp_denormal,  ruk_fp_zero_divide,
                                        ruk_fp_overflow, ruk_fp_underflow, ruk_fp_inexact};

// In its own control word, which has the precision in bits 8 and 9.
constexpr uint32_t own_rounding_bits = 0xC00;
constexpr uint32_t own_infinity_bit = 0x1000;

// Serves both x87 words, since the masks in the control word and the flags in the status word take
// the same six low bits. Higher bits are ignored. For example, 0x05 has bits 0 and 2 and gives
// invalid | zero_divide, 0x18.
uint32_t portable_exceptions(uint32_t word) {
  uint32_t found = 0;
  for (int i = 0; i < 6; i++) {
    if (word >> i & 1) found |= exceptions[i];
  }
  return found;
}

// Precision field 2 is double, 0 is single, and 1 and 3 add no bit. So 0x27F becomes 0x9001F: all
// six exceptions masked, double precision, rounding to nearest.
uint32_t portable_control(uint32_t word) {
  constexpr uint32_t precisions[] = {ruk_fp_single_precision, 0, ruk_fp_double_precision, 0};
  return portable_exceptions(word) | precisions[word >> 8 & 3] | (word & own_rounding_bits) >> 2 |
         (word & own_infinity_bit) << 6;
}

// The way back from portable_control. Bits 16 and 17 pick the precision: neither gives 0x300, full
// precision, and both together count as single. So 0x9001F becomes 0x23F.
uint32_t own_control(uint32_t portable) {
  constexpr uint32_t precisions[] = {0x300, 0x200, 0, 0};
  uint32_t word = precisions[portable >> 16 & 3] | (portable << 2 & own_rounding_bits) |
                  (portable >> 6 & own_infinity_bit);
  for (int i = 0; i < 6; i++) {
    if (portable & exceptions[i]) word |= 1 << i;
  }
  return word;
}

// Bits in the order of magnitude. What is not a number comes after infinity.
constexpr uint64_t magnitude(double x) { return std::bit_cast<uint64_t>(x) << 1; }
// The shift drops the sign, so both infinities share this value.
constexpr uint64_t infinity = magnitude(__builtin_inf());

}  // namespace

uint32_t ruk_get_mxcsr() { return _mm_getcsr(); }
void ruk_set_mxcsr(uint32_t word) { _mm_setcsr(word); }

uint32_t ruk_set_mxcsr_bits(uint32_t value, uint32_t mask) {
  const uint32_t before = _mm_getcsr();
  // Bits of `value` outside `mask` are dropped, unlike in ruk_set_x87_rounding.
  _mm_setcsr((before & ~mask) | (value & mask));
  return before;
}
uint32_t ruk_set_rounding_mode(uint32_t mode) {
  const uint32_t before = _mm_getcsr();
  // The write is skipped where the mode is already set. `mode` is or-ed in whole, so it may hold
  // rounding bits only.
  if ((before & rounding_bits) != mode) _mm_setcsr((before & ~rounding_bits) | mode);
  return before;
}

uint32_t ruk_reset_mxcsr() {
  const uint32_t before = _mm_getcsr();
  _mm_setcsr(exception_masks);
  return before;
}

uint32_t ruk_get_x87_control() { return platform::x87_control(); }
void ruk_set_x87_control(uint32_t word) { platform::set_x87_control(word); }

uint32_t ruk_set_x87_control_bits(uint32_t value, uint32_t mask) {
  // Masking the value first keeps the shared function from setting bits outside `mask`.
  return ruk_set_x87_rounding(value & mask, mask);
}

uint32_t ruk_set_x87_rounding(uint32_t value, uint32_t mask) {
  const uint32_t before = ruk_get_x87_control();
  // With mask 0xC00 and value 0x400, a word of 0x37F becomes 0x77F. If the masked bits already
  // match, nothing is loaded.
  if ((before & mask) != value) ruk_set_x87_control((before & ~mask) | value);
  return before;
}

uint32_t ruk_get_x87_status() { return platform::x87_status(); }

uint32_t ruk_get_clear_x87_status() {
  const uint32_t before = ruk_get_x87_status();
  platform::clear_x87_exceptions();
  return before;
}

uint32_t ruk_status_x87() { return portable_exceptions(ruk_get_x87_status()); }
uint32_t ruk_clear_status_x87() { return portable_exceptions(ruk_get_clear_x87_status()); }

// The result is the word as computed, not one read back from the unit. With value and mask 0x300,
// a control word of 0x37F reads as 0x8001F, the answer is 0x8031F, and 0xF3F is loaded. A mask of
// 0 asks for the current word.
uint32_t ruk_control_x87(uint32_t value, uint32_t mask) {
  const uint32_t word = (value & mask) | (portable_control(ruk_get_x87_control()) & ~mask);
  ruk_set_x87_control(own_control(word));
  return word;
}

// Compares bits as integers, because a floating-point comparison could itself raise the invalid
// exception on a signalling NaN.
int ruk_is_nan_64f(double x) { return magnitude(x) > infinity; }
int ruk_is_finite_64f(double x) { return magnitude(x) < infinity; }
