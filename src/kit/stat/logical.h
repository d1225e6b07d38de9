// Bitwise operations on images, and comparisons. `dst` may be a source. Steps are checked before
// the size.
#pragma once

#include "kit/core/entry.h"
#include "kit/core/types.h"

KIT_FUNCTION(ruk_status, ruk_and_8u_c1, const uint8_t* src1, int src1Step, const uint8_t* src2,
             int src2Step, uint8_t* dst, int dstStep, ruk_size roi);

KIT_FUNCTION(ruk_status, ruk_and_c_8u_c1, const uint8_t* src, int srcStep, uint8_t value,
             uint8_t* dst, int dstStep, ruk_size roi);
KIT_FUNCTION(ruk_status, ruk_xor_c_8u_c1, const uint8_t* src, int srcStep, uint8_t value,
             uint8_t* dst, int dstStep, ruk_size roi);
KIT_FUNCTION(ruk_status, ruk_xor_c_16u_c1, const uint16_t* src, int srcStep, uint16_t value,
             uint16_t* dst, int dstStep, ruk_size roi);

// Bits that leave the pixel are lost: a shift of 16 or more gives zeros.
KIT_FUNCTION(ruk_status, ruk_lshift_c_16u_c1, const uint16_t* src, int srcStep, uint32_t shift,
             uint16_t* dst, int dstStep, ruk_size roi);

enum ruk_compare_op : int32_t {
  ruk_cmp_less = 0,
  ruk_cmp_less_eq = 1,
  ruk_cmp_eq = 2,
  ruk_cmp_greater_eq = 3,
  ruk_cmp_greater = 4,
};

// 0xFF where `src op value` holds and 0 elsewhere. An unknown `op` succeeds and writes nothing.
KIT_FUNCTION(ruk_status, ruk_compare_c_8u_c1, const uint8_t* src, int srcStep, uint8_t value,
             uint8_t* dst, int dstStep, ruk_size roi, ruk_compare_op op);
