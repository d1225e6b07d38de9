// A matrix of 32-bit words that owns them. The only one, ULL's noise map, holds floats.
#pragma once

#include <optional>

#include "base/owned.h"

struct qz_lx_matrix {
  owned_array<int32_t> data;
  int32_t cols;
  int32_t rows;
  int32_t stride;  // in elements
};

// All zeros. None for a size that is not positive, or without memory.
std::optional<qz_lx_matrix> qz_lx_matrix_alloc(int32_t cols, int32_t rows);
