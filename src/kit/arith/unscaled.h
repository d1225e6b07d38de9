// Integer functions of each pixel that need no scale. The destination may be one of the sources.
#pragma once

#include "kit/core/entry.h"
#include "kit/core/types.h"

enum ruk_compare_op : int32_t {
  ruk_cmp_less = 0,
  ruk_cmp_less_eq = 1,
  ruk_cmp_eq = 2,
  ruk_cmp_greater_eq = 3,
  ruk_cmp_greater = 4,
};

// Steps must cover a row, and those of 16u images be even. `value` is clamped to the range of the
// pixels.
KIT_FUNCTION(ruk_status, ruk_abs_diff_8u_c1, const uint8_t* src1, int src1Step, const uint8_t* src2,
             int src2Step, uint8_t* dst, int dstStep, ruk_size roi);
KIT_FUNCTION(ruk_status, ruk_abs_diff_16u_c1, const uint16_t* src1, int src1Step,
             const uint16_t* src2, int src2Step, uint16_t* dst, int dstStep, ruk_size roi);
KIT_FUNCTION(ruk_status, ruk_abs_diff_c_16u_c1, const uint16_t* src, int srcStep, uint16_t* dst,
             int dstStep, ruk_size roi, int32_t value);

// -32768 gives 32767. Steps must be positive; odd ones are rounded down.
KIT_FUNCTION(ruk_status, ruk_abs_16s_c1, const int16_t* src, int srcStep, int16_t* dst, int dstStep,
             ruk_size roi);

// The rest need positive steps.
KIT_FUNCTION(ruk_status, ruk_min_every_8u_c1_ip, const uint8_t* src, int srcStep, uint8_t* srcDst,
             int srcDstStep, ruk_size roi);
KIT_FUNCTION(ruk_status, ruk_max_every_8u_c1_ip, const uint8_t* src, int srcStep, uint8_t* srcDst,
             int srcDstStep, ruk_size roi);

KIT_FUNCTION(ruk_status, ruk_and_c_8u_c1, const uint8_t* src, int srcStep, uint8_t value,
             uint8_t* dst, int dstStep, ruk_size roi);

// 0xFF where `src op value` holds and 0 elsewhere. An unknown `op` succeeds and writes nothing.
KIT_FUNCTION(ruk_status, ruk_compare_c_8u_c1, const uint8_t* src, int srcStep, uint8_t value,
             uint8_t* dst, int dstStep, ruk_size roi, ruk_compare_op op);
