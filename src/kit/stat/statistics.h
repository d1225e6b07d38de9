// Extremes, sums, means and norms of images of one channel. Those of integers are exact.
#pragma once

#include "kit/core/entry.h"
#include "kit/core/types.h"

// Any step is used as it is passed.
KIT_FUNCTION(ruk_status, ruk_max_8u_c1, const uint8_t* src, int srcStep, ruk_size roi,
             uint8_t* max);
KIT_FUNCTION(ruk_status, ruk_max_16u_c1, const uint16_t* src, int srcStep, ruk_size roi,
             uint16_t* max);
KIT_FUNCTION(ruk_status, ruk_max_16s_c1, const int16_t* src, int srcStep, ruk_size roi,
             int16_t* max);
KIT_FUNCTION(ruk_status, ruk_min_16s_c1, const int16_t* src, int srcStep, ruk_size roi,
             int16_t* min);
KIT_FUNCTION(ruk_status, ruk_sum_8u_c1, const uint8_t* src, int srcStep, ruk_size roi, double* sum);
KIT_FUNCTION(ruk_status, ruk_sum_16u_c1, const uint16_t* src, int srcStep, ruk_size roi,
             double* sum);
KIT_FUNCTION(ruk_status, ruk_mean_16s_c1, const int16_t* src, int srcStep, ruk_size roi,
             double* mean);

// The largest absolute difference. Steps must be positive; the 16u function checks them before the
// size, the 8u function after it.
KIT_FUNCTION(ruk_status, ruk_norm_diff_inf_8u_c1, const uint8_t* src1, int src1Step,
             const uint8_t* src2, int src2Step, ruk_size roi, double* norm);
KIT_FUNCTION(ruk_status, ruk_norm_diff_inf_16u_c1, const uint16_t* src1, int src1Step,
             const uint16_t* src2, int src2Step, ruk_size roi, double* norm);

// The deviation is that of a whole population: its variance is divided by the number of pixels.
// Either result may be null. The step must cover a row.
KIT_FUNCTION(ruk_status, ruk_mean_std_dev_8u_c1, const uint8_t* src, int srcStep, ruk_size roi,
             double* mean, double* stdDev);
