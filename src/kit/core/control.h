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
constexpr uint32_t exception_flags = 0x3F;  // all of them
constexpr uint32_t invalid_mask = 0x80;
constexpr uint32_t exception_masks = 0x1F80;
constexpr uint32_t rounding_bits = 0x6000;

inline bool exceptions_are_masked() { return (_mm_getcsr() & exception_masks) == exception_masks; }
inline bool rounds_to_nearest() { return (_mm_getcsr() & rounding_bits) == 0; }
inline void clear_flags(uint32_t flags) { _mm_setcsr(_mm_getcsr() & ~flags); }

// What becomes of the control word for a while. The caller gets its own value of all these bits
// back; the others stay as the work leaves them.
struct control_bits {
  uint32_t set = 0;
  uint32_t cleared = 0;
  uint32_t restored = 0;
};

// No exception shows, whatever the work raises.
constexpr control_bits without_exceptions = {.set = exception_masks, .restored = exception_flags};

// For floats that do what is arithmetic on integers to the caller: they round to the nearest
// number, and no exception shows.
constexpr control_bits as_integers = {
    .set = exception_masks, .cleared = rounding_bits, .restored = exception_flags};

inline void write_control(uint32_t word) {
  if (word != _mm_getcsr()) _mm_setcsr(word);
}

// The compiler does not know that arithmetic depends on the control word, and would move it past a
// change of the word. It cannot move it out of a call that it knows nothing of.
template <class Body>
[[gnu::noipa]] auto behind_barrier(Body body) {
  return body();
}

// Returns body(), computed under these bits.
template <class Body>
auto with_control(control_bits bits, Body body) {
  const struct caller_bits {
    uint32_t word, returned;
    ~caller_bits() { write_control((_mm_getcsr() & ~returned) | (word & returned)); }
  } caller = {_mm_getcsr(), bits.set | bits.cleared | bits.restored};
  write_control((caller.word & ~bits.cleared) | bits.set);
  return behind_barrier(body);
}

}  // namespace
