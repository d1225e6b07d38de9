// How a public kit function reaches the build for the processor at hand.
//
// Each function is declared once with KIT_FUNCTION, and its source is built once for each level,
// into the level's namespace. Outside them the function's name is an entry that jumps to the build
// of the current level; kit code of a level that writes the same name calls its own level's build.
#pragma once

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

// A word that one thread may write while others read it. Not std::atomic, whose header takes longer
// to compile than most of the sources that include this one.
template <class T>
class ruk_atomic {
 public:
  constexpr ruk_atomic(T first) : value(first) {}
  ruk_atomic(const ruk_atomic&) = delete;

  // Without optimisation too, it leaves no copy that the linker could hand from level to level.
  [[gnu::always_inline]] operator T() const { return __atomic_load_n(&value, __ATOMIC_RELAXED); }
  void operator=(T next) { __atomic_store_n(&value, next, __ATOMIC_SEQ_CST); }

 private:
  T value;
};

// The current level. ruk_init_cpu_dispatch writes it, perhaps while kit functions run.
extern ruk_atomic<int32_t> ruk_dispatch_index;

template <class Function>
struct ruk_entry;

template <class Result, class... Arguments>
struct ruk_entry<Result(Arguments...)> {
  Result (*variants[7])(Arguments...);

  [[nodiscard]] Result operator()(Arguments... arguments) const {
    return variants[ruk_dispatch_index](arguments...);
  }
};

// clang-format off
#define KIT_FUNCTION(Result, name, ...)                      \
  namespace sse2 { Result name(__VA_ARGS__); }               \
  namespace sse3 { Result name(__VA_ARGS__); }               \
  namespace ssse3 { Result name(__VA_ARGS__); }              \
  namespace sse41 { Result name(__VA_ARGS__); }              \
  namespace avx { Result name(__VA_ARGS__); }                \
  namespace avx2 { Result name(__VA_ARGS__); }               \
  inline constexpr ruk_entry<Result(__VA_ARGS__)> name = {{  \
      sse2::name, sse3::name, ssse3::name, ssse3::name, sse41::name, avx::name, avx2::name}}
// clang-format on
