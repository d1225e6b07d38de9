// How a stage reaches the build of its inner loops that suits the processor.
//
// The loops of a stage lie in a source named *_loops.cpp, which is built for sse2 and for avx2 and
// obeys the rules of the kit's level sources (kit/core/level.h). Both builds give the same bytes.
// A loop takes rows or planes, checks nothing, and neither allocates nor logs.
#pragma once

#include "kit/core/entry.h"

// clang-format off
#define PIXEL_LOOP(Result, name, ...)                        \
  namespace sse2 { Result name(__VA_ARGS__); }               \
  namespace avx2 { Result name(__VA_ARGS__); }               \
  inline constexpr ruk_entry<Result(__VA_ARGS__)> name = {{  \
      sse2::name, sse2::name, sse2::name, sse2::name, sse2::name, sse2::name, avx2::name}}
// clang-format on

// For a small function in a header that pixel loops call too. It leaves no copy of itself that the
// linker could hand from one build to the other.
#define LX_INLINE [[gnu::always_inline]] inline
