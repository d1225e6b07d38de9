// A register of floats, for loops that the compiler does not vectorise. It takes the operators of
// the language lane by lane, so that one rule serves a register and a single float.
#pragma once

#include <xmmintrin.h>

#include "kit/core/level.h"
#include "kit/core/rows.h"

namespace LEVEL {
namespace {

typedef float floats __attribute__((vector_size(register_lanes * sizeof(float))));

// The compiler's own names need no header of wide intrinsics.
#if defined __AVX__ && !defined KIT_DEFINE_KERNELS
#define KIT_FLOATS(instruction) __builtin_ia32_##instruction##256
#else
#define KIT_FLOATS(instruction) __builtin_ia32_##instruction
#endif

inline floats reciprocal_estimate(floats x) { return KIT_FLOATS(rcpps)(x); }
inline float reciprocal_estimate(float x) { return _mm_rcp_ps(_mm_set1_ps(x))[0]; }

inline floats reciprocal_root_estimate(floats x) { return KIT_FLOATS(rsqrtps)(x); }
inline float reciprocal_root_estimate(float x) { return _mm_rsqrt_ps(_mm_set1_ps(x))[0]; }

inline floats floats_at(const element<float>* address) {
  return *reinterpret_cast<const element<floats>*>(address);
}

// Stores rule(first, others...) block by block, up to the first block with an element of `first`
// that fails the test, or that does not fit the row. Returns how many elements it has stored.
template <int Block, class Test, class Rule, class... Others>
ptrdiff_t map_blocks_while(Test test, ptrdiff_t length, Rule rule, element<float>* to,
                           const element<float>* first, Others... others) {
  constexpr int all_lanes = (1 << register_lanes) - 1;
  ptrdiff_t x = 0;
  for (; x + Block <= length; x += Block) {
    auto passed = test(floats_at(first + x));
    for (int i = register_lanes; i < Block; i += register_lanes) {
      passed &= test(floats_at(first + x + i));
    }
    if (KIT_FLOATS(movmskps)(floats(passed)) != all_lanes) break;
    for (int i = 0; i < Block; i += register_lanes) {
      *reinterpret_cast<element<floats>*>(to + x + i) =
          rule(floats_at(first + x + i), floats_at(others + x + i)...);
    }
  }
  return x;
}

}  // namespace
}  // namespace LEVEL
