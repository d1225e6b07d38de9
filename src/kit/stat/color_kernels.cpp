// The colour-matrix kernels: the rule of the public function, for any samples and layouts.
#include "kit/stat/color_rules.h"

namespace LEVEL {
namespace {

// The types of the two records are deduced: the list below defines them.
color_matrix by_rows(const auto& block) {
  color_matrix matrix;
  for (int k = 0; k < 3; k++) {
    for (int j = 0; j < 4; j++) matrix.row[k][j] = block.column[j][k];
  }
  return matrix;
}

template <class T>
void transform_planes(const T* src, T* dst, const auto* planeOffsets, uint32_t width,
                      const auto* matrixBlock) {
  const auto& [src1, src2, dst1, dst2] = *planeOffsets;
  transform_row<1, T>(width, {dst, rows(dst, dst1)[1], rows(dst, dst2)[1]},
                      {src, rows(src, src1)[1], rows(src, src2)[1]}, by_rows(*matrixBlock));
}

template <layout pixels, class T>
void transform_pixels(const T* src, T* dst, uint32_t width, const auto* matrixBlock) {
  transform_row<pixels.stride, T>(width, {dst, dst + 1, dst + 2}, {src, src + 1, src + 2},
                                  by_rows(*matrixBlock));
}

}  // namespace
}  // namespace LEVEL

#include "kit/stat/color_kernels.h"
