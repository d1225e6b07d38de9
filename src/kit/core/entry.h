// How a public kit function reaches the build for the processor at hand.
//
// Each function is declared once with KIT_FUNCTION, and its source is built once for each level,
// into the level's namespace. Outside them the function's name is an entry that jumps to the build
// of the current level; kit code of a level that writes the same name calls its own level's build.
#pragma once

#include <atomic>
#include <cstdint>

// The levels, in the order of the variants of every entry.
enum ruk_cpu_column : int32_t {
  ruk_cpu_sse2 = 0,
  ruk_cpu_sse3,
  ruk_cpu_ssse3,
  ruk_cpu_ssse3_movbe,  // runs the build for ssse3
  ruk_cpu_sse41,
  ruk_cpu_avx,
  ruk_cpu_avx2,
};

// The current level. ruk_init_cpu_dispatch writes it, perhaps while kit functions run.
extern std::atomic<int32_t> ruk_dispatch_index;

template <class Function>
struct ruk_entry;

template <class Result, class... Arguments>
struct ruk_entry<Result(Arguments...)> {
  Result (*variants[7])(Arguments...);

  Result operator()(Arguments... arguments) const {
    return variants[ruk_dispatch_index.load(std::memory_order_relaxed)](arguments...);
  }
};

// clang-format off
#define KIT_AT_EACH_LEVEL(...)    \
  namespace sse2 { __VA_ARGS__ }  \
  namespace sse3 { __VA_ARGS__ }  \
  namespace ssse3 { __VA_ARGS__ } \
  namespace sse41 { __VA_ARGS__ } \
  namespace avx { __VA_ARGS__ }   \
  namespace avx2 { __VA_ARGS__ }

#define KIT_FUNCTION(Result, name, ...)                      \
  KIT_AT_EACH_LEVEL(Result name(__VA_ARGS__);)               \
  inline constexpr ruk_entry<Result(__VA_ARGS__)> name = {{  \
      sse2::name, sse3::name, ssse3::name, ssse3::name, sse41::name, avx::name, avx2::name}}
// clang-format on
