// Planes of floats made larger or smaller by a whole ratio: at once, or row by row. Samples are
// centred on their areas, and around a plane lie its nearest ones.
#pragma once

#include "base/status.h"
#include "util/owned_plane.h"

float qz_lx_kernel_linear(float x);  // the tent
float qz_lx_kernel_cubic(float x);   // the Catmull-Rom spline

struct resampling {
  int ratio;  // at least 2
  bool up;
  bool cubic = false;
  float offset = 0;  // shifts the samples of the finer plane
};

// `dst` may have any size: it shows the top left. Bytes stand for their 256th part, and are only
// made smaller. A ratio below 2 or an empty plane is QZ_LX_ALGO_BAD_ARGUMENT. Only tests give
// floats.
qz_lx_algo_status qz_lx_float_resample(plane<const float> src, plane<float> dst, resampling how);
qz_lx_algo_status qz_lx_float_resample(plane<const uint8_t> src, plane<float> dst, resampling how);

// Along one axis: which samples make the one at a position, and with what weights.
class resample_taps {
 public:
  explicit resample_taps(resampling how);
  explicit operator bool() const { return bool(table); }

  int first(int position) const;
  const float* weights(int position) const { return &table[position % phases * count]; }

  int count;    // an even number
  int phases;   // positions after which the weights repeat
  int advance;  // of the first tap by then

 private:
  owned_array<float> table;
  int first_tap;    // of position 0
  int later_phase;  // from which on it lies one further
};

// The rows of an enlarged plane, made when they are asked for: cheaply, if that is from the top
// down. For one thread. It tests false without memory; the ratio is at least 2.
class enlarged_rows {
 public:
  enlarged_rows(plane<const float> src, int width, resampling how);
  explicit operator bool() const { return taps && rows; }

  // Valid until the next call.
  const float* operator[](int y);

 private:
  static constexpr int ring_size = 4;

  plane<const float> src;
  resample_taps taps;
  owned_plane<float> rows;  // a ring of widened source rows, and the result
  int in_ring[ring_size] = {-1, -1, -1, -1};
};
