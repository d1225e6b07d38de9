// The square root of a complex number.
#pragma once

#include "kit/core/level.h"
#include "kit/core/types.h"

namespace LEVEL {
namespace {

// The one of the two roots whose real part is not negative. Its imaginary part is negative if
// `below` says that the number counts as below the real axis.
template <class T>
ruk_complex<T> complex_root(ruk_complex<T> z, bool below) {
  const double re = 0.5 * z.re;
  const double im = 0.5 * z.im;
  const double square = re * re + im * im;
  const double magnitude =
      __builtin_isnormal(square) ? __builtin_sqrt(square) : __builtin_hypot(re, im);
  const double larger = __builtin_sqrt(__builtin_fabs(re) + magnitude);
  const double smaller = larger == 0 ? 0 : __builtin_fabs(im) / larger;
  const double side = re < 0 ? larger : smaller;
  return {T(re < 0 ? smaller : larger), T(below ? -side : side)};
}

}  // namespace
}  // namespace LEVEL
