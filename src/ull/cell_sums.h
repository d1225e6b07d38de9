// How steps at a low resolution see the pixels: as sums over square cells of them. All pixels
// count, or a thin line would be seen or missed by where it stands.
//
// For pixel loops only.
#pragma once

#include "kit/core/level.h"

namespace LEVEL {
namespace {

// Runs store(cell, sum, sum of the squares) along a row of cells of `side` x `side` pixels. Pixel x
// of its row y is pixel(x, y).
template <class Pixel, class Store>
LX_INLINE void sum_cells(int side, int cells, const Pixel& pixel, const Store& store) {
  constexpr int piece = 512;
  const auto sum_by = [&](int side) __attribute__((always_inline)) {
    for (int first = 0; first < cells; first += piece / side) {
      const int count = min(cells - first, piece / side);
      int32_t sums[piece], squares[piece];  // of the columns
#pragma GCC ivdep
      for (int x = 0; x < count * side; x++) {
        int32_t sum = 0, square = 0;
#pragma GCC unroll 8
        for (int y = 0; y < side; y++) {
          const int value = pixel(first * side + x, y);
          sum += value;
          square += value * value;
        }
        sums[x] = sum;
        squares[x] = square;
      }
#pragma GCC ivdep
      for (int cell = 0; cell < count; cell++) {
        int32_t sum = 0, square = 0;
        for (int x = 0; x < side; x++) {
          sum += sums[cell * side + x];
          square += squares[cell * side + x];
        }
        store(first + cell, sum, square);
      }
    }
  };
  // A side that is known here makes vector code.
  side == 8 ? sum_by(8) : side == 2 ? sum_by(2) : side == 1 ? sum_by(1) : sum_by(side);
}

}  // namespace
}  // namespace LEVEL
