// Kernels of logarithms, quotients and roots. Addresses may be odd, and the destination may be a
// source.
#pragma once

#include "kit/core/entry.h"
#include "kit/core/kernel.h"
#include "kit/core/types.h"

// The natural logarithm, to three accuracies. 0 gives minus infinity and the status
// rukStsSingularity, a negative element NaN and rukStsDomain; if both occur, it is either. Null
// pointers and a length below 1 are errors. Exception flags raised before the call may be lost.
//
// The last bits depend on the level. Level sse2 takes the two kernels named here from sse3.
using logarithm_kernel = ruk_status(const float* source, float* destination, int length);

// The result is off by less than a unit of its last place.
KIT_FUNCTION(ruk_status, ruk_ln_32f_accurate_kernel, const float* source, float* destination,
             int length);
// Between 0.5 and 2 the result is off by less than 2^-15, above level sse3 by less than 2^-12.
KIT_FUNCTION(ruk_status, ruk_ln_32f_fast_kernel, const float* source, float* destination,
             int length);

// The kernel that ruk_ln_32f runs, the accurate one and the fast one, and how they compare in cost.
struct ruk_ln_32f_kernels {
  logarithm_kernel* kernels[3];
  float costs[3];
};
KIT_FUNCTION(const ruk_ln_32f_kernels&, ruk_ln_32f_kernel_set, void);

// What follows checks nothing. A divisor of 0 gives the warning rukStsDivByZero, and the root of a
// negative number rukStsSqrtNegArg.

// The value divided by each element, much as ruk_div_32f divides at level sse3.
using reverse_quotient_kernel = ruk_status(const float* source, const float* value,
                                           float* destination, int length);

KIT_KERNEL(ruk_div_c_rev_32f_kernel, reverse_quotient_kernel, divide_constant);

// dividend / divisor: the divisor comes first. A divisor of 0 gives an infinity of the dividend's
// sign, or NaN.
//
// Quotients may be off by a few units of the last place, as eight of them can share two divisions.
// The last bits depend on the level, the address of `destination` and the elements beside.
KIT_FUNCTION(ruk_status, ruk_div_64f_kernel, const double* divisor, const double* dividend,
             double* destination, int length);

// A complex divisor counts as 0, and gives NaN, if its squared magnitude is 0 in the type of its
// parts. Where the square overflows or nearly underflows, the quotient is 0, infinite or NaN.
template <class T>
using complex_quotient_kernel = ruk_status(const ruk_complex<T>* divisor,
                                           const ruk_complex<T>* dividend,
                                           ruk_complex<T>* destination, int length);

KIT_KERNEL(ruk_div_32fc_kernel, complex_quotient_kernel<float>, divide_complex);
KIT_KERNEL(ruk_div_64fc_kernel, complex_quotient_kernel<double>, divide_complex);

using root_kernel = ruk_status(const double* source, double* destination, int length);

KIT_KERNEL(ruk_sqrt_64f_kernel, root_kernel, take_roots);

// The root whose real part is not negative. Its imaginary part has the sign of the source's, and
// that of a zero counts as positive. Below level sse41 ruk_sqrt_32fc_kernel heeds the sign of a
// zero beside a negative real part.
using complex_root_kernel = void(const ruk_complex<double>* source,
                                 ruk_complex<double>* destination, int length);

KIT_FUNCTION(void, ruk_sqrt_32fc_kernel, const ruk_complex<float>* source,
             ruk_complex<float>* destination, int length);
KIT_KERNEL(ruk_sqrt_64fc_kernel, complex_root_kernel, take_complex_roots);
