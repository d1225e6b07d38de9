// The thread's floating-point control and status word. The namespace is unnamed, so that no level
// shares its copy.
#pragma once

#include <xmmintrin.h>

#include <cstdint>

namespace {

constexpr uint32_t invalid_flag = 0x1;
constexpr uint32_t zero_divide_flag = 0x4;
constexpr uint32_t range_flags = 0x1A;  // denormal operand, overflow and underflow
constexpr uint32_t inexact_flag = 0x20;
constexpr uint32_t exception_masks = 0x1F80;
constexpr uint32_t rounding_bits = 0x6000;

inline bool exceptions_are_masked() { return (_mm_getcsr() & exception_masks) == exception_masks; }
inline void clear_flags(uint32_t flags) { _mm_setcsr(_mm_getcsr() & ~flags); }

// Sets some bits of the control word for as long as it lives; then gives the caller's value of
// these and of the `restored` bits back. Keep the arithmetic under it in a function of its own,
// which the compiler does not inline: it would move the arithmetic out.
class control_scope {
 public:
  control_scope(uint32_t value, uint32_t mask, uint32_t restored)
      : before(_mm_getcsr()), returned(mask | restored) {
    write((before & ~mask) | value);
  }
  ~control_scope() { write((_mm_getcsr() & ~returned) | (before & returned)); }
  control_scope(const control_scope&) = delete;
  control_scope& operator=(const control_scope&) = delete;

 private:
  static void write(uint32_t word) {
    if (word != _mm_getcsr()) _mm_setcsr(word);
  }

  uint32_t before;
  uint32_t returned;
};

}  // namespace
