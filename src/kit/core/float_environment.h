// The calling thread's floating-point environment: the control word of its SSE unit, and the words
// of its x87 unit, as they are and in a portable form.
#pragma once

#include <cstdint>

uint32_t ruk_get_mxcsr();
void ruk_set_mxcsr(uint32_t word);

// These return the old control word, for ruk_set_mxcsr to restore. The rounding mode is 0 (to
// nearest), 0x2000 (down), 0x4000 (up) or 0x6000 (toward zero). The reset loads 0x1F80: nothing
// traps, results round to nearest, denormals are kept, no flag is set.
uint32_t ruk_set_mxcsr_bits(uint32_t value, uint32_t mask);
uint32_t ruk_set_rounding_mode(uint32_t mode);
uint32_t ruk_reset_mxcsr();

uint32_t ruk_get_x87_control();
void ruk_set_x87_control(uint32_t word);

// Both return the old control word, for ruk_set_x87_control to restore. The second also sets the
// bits that `value` has outside `mask`.
uint32_t ruk_set_x87_control_bits(uint32_t value, uint32_t mask);
uint32_t ruk_set_x87_rounding(uint32_t value, uint32_t mask);

uint32_t ruk_get_x87_status();
uint32_t ruk_get_clear_x87_status();  // clears the exceptions after it has read them

// The portable status word: the exceptions that have occurred.
enum ruk_fp_status : uint32_t {
  ruk_fp_inexact = 0x1,
  ruk_fp_underflow = 0x2,
  ruk_fp_overflow = 0x4,
  ruk_fp_zero_divide = 0x8,
  ruk_fp_invalid = 0x10,
  ruk_fp_denormal = 0x80000,
};

uint32_t ruk_status_x87();
uint32_t ruk_clear_status_x87();  // clears them after it has read them

// The portable control word: the exceptions above that are masked, and these. With none of them the
// unit rounds to nearest and has its full precision.
enum ruk_fp_control : uint32_t {
  ruk_fp_round_down = 0x100,
  ruk_fp_round_up = 0x200,
  ruk_fp_round_toward_zero = 0x300,
  ruk_fp_double_precision = 0x10000,
  ruk_fp_single_precision = 0x20000,
  ruk_fp_affine_infinity = 0x40000,
};

// Sets the bits in `mask` to those of `value`, and returns the new word.
uint32_t ruk_control_x87(uint32_t value, uint32_t mask);

// These return 1 or 0, and raise no exception.
int ruk_is_nan_64f(double x);
int ruk_is_finite_64f(double x);
