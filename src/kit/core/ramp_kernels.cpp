// The ramp kernels.
#include <type_traits>

#include "kit/core/control.h"
#include "kit/core/ramp.h"
#include "kit/core/rounding.h"

namespace LEVEL {
namespace {

template <class T>
void real_ramp(T* dst, int len, const T* offset, const T* slope) {
  ramp<T, T>(dst, len, *offset, *slope, itself);
}

// Unsigned numbers of 16 and 32 bits are made as signed ones, half a range lower, where the last
// bits of the sums are others.
template <class T, class Real>
void integer_ramp(T* dst, int len, const Real* offset, const Real* slope) {
  using Made = std::conditional_t<sizeof(T) == 1, T, std::make_signed_t<T>>;
  constexpr Real shift = Real(lowest<T>) - Real(lowest<Made>);
  const Real least = hidden<Real>(lowest<Made>);
  const Real most = hidden<Real>(highest<Made>);
  const auto store = [=](Real value) {
    const int made = int_by_mode(confine(value, least, most));
    return T(uint32_t(made) + uint32_t(shift));
  };
  with_control({.restored = invalid_flag | inexact_flag},
               [=] { ramp<Real, T>(dst, len, *offset - shift, *slope, store); });
}

}  // namespace
}  // namespace LEVEL

#include "kit/core/ramp_kernels.h"
