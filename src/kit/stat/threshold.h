// Thresholds: pixels strictly below (lt) or above (gt) a threshold are replaced, all others are
// copied bit for bit. `dst` may be `src`. Level sse2 cuts the steps to whole pixels.
#pragma once

#include "kit/core/entry.h"
#include "kit/core/types.h"

// The threshold itself replaces them.
KIT_FUNCTION(ruk_status, ruk_threshold_gt_16u_c1, const uint16_t* src, int srcStep, uint16_t* dst,
             int dstStep, ruk_size roi, uint16_t threshold);
KIT_FUNCTION(ruk_status, ruk_threshold_gt_16s_c1, const int16_t* src, int srcStep, int16_t* dst,
             int dstStep, ruk_size roi, int16_t threshold);
KIT_FUNCTION(ruk_status, ruk_threshold_lt_16s_c1, const int16_t* src, int srcStep, int16_t* dst,
             int dstStep, ruk_size roi, int16_t threshold);

// `value` replaces them.
KIT_FUNCTION(ruk_status, ruk_threshold_gt_val_16u_c1, const uint16_t* src, int srcStep,
             uint16_t* dst, int dstStep, ruk_size roi, uint16_t threshold, uint16_t value);
KIT_FUNCTION(ruk_status, ruk_threshold_lt_val_16u_c1, const uint16_t* src, int srcStep,
             uint16_t* dst, int dstStep, ruk_size roi, uint16_t threshold, uint16_t value);

// Both sides at once; rukStsThresholdErr when `thresholdGT` is below `thresholdLT`. A pixel that is
// not a number counts as below; at level sse2 only when its sign bit is set, and else as above.
KIT_FUNCTION(ruk_status, ruk_threshold_lt_val_gt_val_16u_c1, const uint16_t* src, int srcStep,
             uint16_t* dst, int dstStep, ruk_size roi, uint16_t thresholdLT, uint16_t valueLT,
             uint16_t thresholdGT, uint16_t valueGT);
KIT_FUNCTION(ruk_status, ruk_threshold_lt_val_gt_val_16s_c1, const int16_t* src, int srcStep,
             int16_t* dst, int dstStep, ruk_size roi, int16_t thresholdLT, int16_t valueLT,
             int16_t thresholdGT, int16_t valueGT);
KIT_FUNCTION(ruk_status, ruk_threshold_lt_val_gt_val_32f_c1, const float* src, int srcStep,
             float* dst, int dstStep, ruk_size roi, float thresholdLT, float valueLT,
             float thresholdGT, float valueGT);
