// The making of a matrix of words.
#include "ull/integer_matrix.h"

#include <algorithm>

#include "base/status.h"

std::optional<qz_lx_matrix> qz_lx_matrix_alloc(int32_t cols, int32_t rows) {
  // Without the max, sides of -2 and -3 would give a count of 6. In 64 bits, 65536 x 65536 does
  // not overflow.
  const int64_t count = int64_t(std::max(cols, 0)) * rows;
  qz_lx_matrix matrix = {new_array<int32_t>(count), cols, rows, cols};
  LX_CHECK(matrix.data, std::nullopt, QZ_LX_LOGGER, "Failed to allocate qz_lx_matrix structure.");
  std::fill_n(matrix.data.get(), count, 0);
  return matrix;
}
