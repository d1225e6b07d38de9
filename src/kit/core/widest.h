// The widest register of integers that a build has, and its intrinsics.
#pragma once

// The header of all intrinsics takes longer to compile than most sources: only avx2 reads it.
#ifdef __AVX2__
#include <immintrin.h>
#else
#include <tmmintrin.h>
#endif

// Names an intrinsic for that register: KIT_WIDEST(adds_epi16).
#ifdef __AVX2__
#define KIT_WIDEST(intrinsic) _mm256_##intrinsic
#else
#define KIT_WIDEST(intrinsic) _mm_##intrinsic
#endif

namespace LEVEL {
namespace {

using widest_register = decltype(KIT_WIDEST(set1_epi32)(0));

}  // namespace
}  // namespace LEVEL
