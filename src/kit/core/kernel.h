// How a kernel is declared and defined. Kernels are the bare loops of the kit: they check nothing,
// and they are built once, because their results are the same at every level.
//
// A family lists its kernels in a *_kernels.h, which includes this file, with one line for each:
//
//   KIT_KERNEL(name, its function type, the instance of a template that it is);
//
// To a caller that line declares a constant pointer to such a function. The family's source, which
// is one of the kernel_sources of the build, ends with the same list. There the line defines the
// pointer, and the function type supplies the template arguments that the instance leaves out.
//
// Kernel sources call no KIT_FUNCTION: they have no level whose build it could be.
#pragma once

#ifdef KIT_DEFINE_KERNELS
#include "kit/core/level.h"
using namespace LEVEL;
#define KIT_KERNEL(name, Signature, ...) extern constinit Signature* const name = __VA_ARGS__
#else
#define KIT_KERNEL(name, Signature, ...) extern Signature* const name
#endif
