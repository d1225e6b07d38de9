// The next smaller level of a pyramid: an 8u image is smoothed, across and down, and then reduced
// by the pyramid's rate.
#pragma once

#include "kit/core/entry.h"
#include "kit/core/types.h"

// What a pyramid makes its levels with. A state serves one call at a time.
struct ruk_pyramid_down_state {
  void* taps;  // kernel_size of them: floats for ruk_32f, else int16_t
  int32_t kernel_size;
  int32_t src_width, src_height;  // of the largest source
  float rate;

  // The work memory of a call, in rows of src_width elements.
  int32_t* filtered_rows;  // kernel_size of them
  int32_t* columns;
  float* column_fractions;
  int16_t* smoothed_row;
  int16_t* reduced_rows;  // two
  uint8_t* source_row;    // kernel_size pixels longer
};

// Makes a state for sources of up to `srcRoi`. The kernel has an odd length of at least 3 and is
// scaled to a sum of 1, unless its sum is 0; with negative taps, any may overflow. Its left half
// stands for both: where they differ the answer is rukStsSymKernelExpected, and the state is usable
// all the same. `rate` lies above 1 and at most at 10, `mode` is 2.
ruk_status ruk_pyramid_layer_down_init_8u_c1(ruk_pyramid_down_state** state, ruk_size srcRoi,
                                             float rate, const int16_t* kernel, int kernelSize,
                                             int mode);

// The same for 8u, 16u and 32f images of 1 or 3 channels. The kernel of 32f images has floats. The
// one function that takes a state, ruk_pyramid_layer_down_8u_c1, does not check what it is for.
ruk_status ruk_pyramid_layer_down_init(ruk_pyramid_down_state** state, ruk_size srcRoi, float rate,
                                       int dataType, int numChannels, const void* kernel,
                                       int kernelSize, int mode);

ruk_status ruk_pyramid_layer_down_free_8u_c1(ruk_pyramid_down_state* state);

// `dstRoi` is what ruk_pyramid_get_down_roi gives for `srcRoi`. But from sse3 on, a source that is
// no level of the pyramid and yet as high as one has, as a rule, that level's next size.
//
// Pixel (x, y) lies over (rate * x, rate * y) of the source, not where a resize has it. Beyond its
// edges the image is mirrored; the edge itself is not repeated. Results may differ by one between
// processors, and between the last columns and the others.
KIT_FUNCTION(ruk_status, ruk_pyramid_layer_down_8u_c1, const uint8_t* src, int srcStep,
             ruk_size srcRoi, uint8_t* dst, int dstStep, ruk_size dstRoi,
             ruk_pyramid_down_state* state);
