// The base of every kit source that is built for a processor level: which level it is, and what
// sets it apart from the others.
//
// Everything here and in such a source lies in the level's namespace, and what is not a public
// function in an unnamed one inside it: the linker would hand one level's copy of a shared inline
// function to all others. For the same reason no function template of the standard library is used.
//
// What a function gives at each level is a promise to its callers, down to the last bit. Much code
// is there to keep it: core/lane_sum.h, filter/tap_sums.h, resize/super_ratios.h,
// arith/quotient_rules.h and others. Rules that differ in an order of additions or in a rounding
// may not become one. Many of the tests that hold this have "level" or "order" in their names.
#pragma once

#include <type_traits>

#include "kit/core/entry.h"

#ifndef LEVEL
#error "list this source in kit/CMakeLists.txt; outside the kit, let its name end in _loops.cpp"
#endif

#define KIT_JOIN(a, b) a##b
#define KIT_CPU_OF(level) KIT_JOIN(ruk_cpu_, level)

namespace LEVEL {
namespace {

// Both builds of the kernels follow the rules of level sse3: those of sse2 are its own.
constexpr ruk_cpu_column ruk_cpu_narrow = ruk_cpu_sse3;
constexpr ruk_cpu_column ruk_cpu_wide = ruk_cpu_sse3;

// The level of this build. What differs between levels asks it, or one of the traits below.
constexpr ruk_cpu_column cpu = KIT_CPU_OF(LEVEL);

// The lowest level has plain forms of its own: most of its rules are not those of the others.
constexpr bool is_baseline = cpu == ruk_cpu_sse2;

constexpr bool has_byte_shuffle = cpu >= ruk_cpu_ssse3;

// Whether the level's registers of floats, and those of integers, hold 32 bytes and not 16. Kernels
// that are built for level avx2 have wide ones all the same: see core/widest.h.
constexpr bool has_wide_floats = cpu >= ruk_cpu_avx;
constexpr bool has_wide_integers = cpu == ruk_cpu_avx2;

// The floats in a register.
constexpr int register_lanes = has_wide_floats ? 8 : 4;

// Whether the level has a fused multiply-add.
constexpr bool fuses = cpu == ruk_cpu_avx2;

// a * b + c, of numbers or of registers of floats. A level that fuses rounds it once, the others
// round the product and then the sum.
template <class Real>
Real multiply_add(Real a, Real b, Real c) {
  if constexpr (!fuses) {
    return a * b + c;
  } else if constexpr (std::is_same_v<Real, float>) {
    return __builtin_fmaf(a, b, c);
  } else if constexpr (std::is_same_v<Real, double>) {
    return __builtin_fma(a, b, c);
  } else if constexpr (sizeof(Real) == 16) {
    return __builtin_ia32_vfmaddps(a, b, c);
  } else {
    return __builtin_ia32_vfmaddps256(a, b, c);
  }
}

template <class T>
constexpr T min(T a, T b) {
  return b < a ? b : a;
}
template <class T>
constexpr T max(T a, T b) {
  return a < b ? b : a;
}
template <class T>
constexpr T clamp(T value, T low, T high) {
  return min(max(value, low), high);
}
// The same, but what is not a number becomes `low`.
template <class Real>
constexpr Real confine(Real value, Real low, Real high) {
  return min(max(low, value), high);
}

// Keeps the loop that it stands in from being vectorised, where that would only add code.
inline void keep_scalar() { asm(""); }

}  // namespace
}  // namespace LEVEL
