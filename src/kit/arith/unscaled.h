// Integer functions of each pixel that need no scale. The destination may be one of the sources.
#pragma once

#include "kit/core/entry.h"
#include "kit/core/types.h"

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

// These need positive steps.
KIT_FUNCTION(ruk_status, ruk_min_every_8u_c1_ip, const uint8_t* src, int srcStep, uint8_t* srcDst,
             int srcDstStep, ruk_size roi);
KIT_FUNCTION(ruk_status, ruk_max_every_8u_c1_ip, const uint8_t* src, int srcStep, uint8_t* srcDst,
             int srcDstStep, ruk_size roi);
