// The Porter-Duff compositions of two images that have one alpha each.
#pragma once

#include "kit/core/entry.h"
#include "kit/core/types.h"

// The sources of the `premul` types are multiplied by their alphas already.
enum ruk_alpha_type : int32_t {
  ruk_alpha_over = 0,
  ruk_alpha_in,
  ruk_alpha_out,
  ruk_alpha_atop,
  ruk_alpha_xor,
  ruk_alpha_plus,
  ruk_alpha_over_premul,
  ruk_alpha_in_premul,
  ruk_alpha_out_premul,
  ruk_alpha_atop_premul,
  ruk_alpha_xor_premul,
  ruk_alpha_plus_premul,
};

// An alpha of 255 is opaque. Every product is rounded down, and the result is premultiplied. `dst`
// may be a source, and any step is used as it is passed. The types in and out do not read `src2`,
// but it must not be null.
KIT_FUNCTION(ruk_status, ruk_alpha_comp_c_8u_c1, const uint8_t* src1, int src1Step, uint8_t alpha1,
             const uint8_t* src2, int src2Step, uint8_t alpha2, uint8_t* dst, int dstStep,
             ruk_size roi, ruk_alpha_type alphaType);
