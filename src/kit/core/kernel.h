// How a kernel is declared and defined. Kernels are the bare loops of the kit: they check nothing,
// and their results are the same at every level, but for the bits of a NaN. So they are built only
// twice, to be fast: for any processor and, from the same rules, for level avx2. Their tests are
// KERNEL_TESTs (tests/kit_test.h), which run with both builds.
//
// A family lists its kernels in a *_kernels.h, which includes this file, with one line for each:
//
//   KIT_KERNEL(name, its function type, the instance of a template that it is);
//
// To a caller that line declares a constant pointer to such a function. The family's source, which
// is one of the kernel_sources of the build, ends with the same list. There the line defines the
// pointer, and the function type supplies the template arguments that the instance leaves out. As
// KIT_KERNEL is a macro, a function type with a comma in it needs a name of its own (a `using`).
//
// Kernel sources call no KIT_FUNCTION: they have no level whose build it could be.
#pragma once

#if !defined KIT_DEFINE_KERNELS

#define KIT_KERNEL(name, Signature, ...) extern Signature* const name

#elif defined __AVX2__

#include "kit/core/level.h"
using namespace LEVEL;
#define KIT_KERNEL(name, Signature, ...)                \
  namespace LEVEL {                                     \
  extern constinit Signature* const name = __VA_ARGS__; \
  }

#else

#include "kit/core/level.h"
using namespace LEVEL;
namespace LEVEL {
namespace {

// Leads to the build that suits the current level.
template <class Signature>
struct kernel_entry;
template <class Result, class... Arguments>
struct kernel_entry<Result(Arguments...)> {
  template <Result (*narrow)(Arguments...), Result (*const& wide)(Arguments...)>
  static Result run(Arguments... arguments) {
    return (ruk_dispatch_index == ruk_cpu_avx2 ? wide : narrow)(arguments...);
  }
};

}  // namespace
}  // namespace LEVEL

#define KIT_KERNEL(name, Signature, ...) \
  namespace wide {                       \
  extern Signature* const name;          \
  }                                      \
  extern constinit Signature* const name = kernel_entry<Signature>::run<__VA_ARGS__, wide::name>

#endif
