// The pixel loop of sfnr_luma.h.
#pragma once

#include "ull/sfnr_luma.h"

// Some samples around a pixel, by how far from it they lie in memory.
struct sample_set {
  const int* offsets;
  int count;
};

struct sfnr_luma_sets {
  static constexpr int horizontal = 0, vertical = 1;

  sample_set box;
  sample_set lines[8];
  int line_count;
};

// The rows of floats reach to a multiple of `grain` pixels. All but `noise` have a margin on either
// side, the radius rounded up likewise.
struct sfnr_luma_row {
  static constexpr int grain = 8;

  const float* pixels;  // 0 to 255, amid the rows that the sets reach
  const float* noise;
  float *column_sums, *column_squares, *mixed;  // work memory
  uint8_t* result;
  int width;
  int y;  // in the picture
};

PIXEL_LOOP(void, filter_luma_row, const qz_lx_sfnr_luma_settings& settings,
           const sfnr_luma_sets& sets, sfnr_luma_row row);
