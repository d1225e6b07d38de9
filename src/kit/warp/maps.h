// Coordinate maps: the source positions of the pixels of a span, as running sums in double.
//
// A map is made for the first row of a warp and moved on with next_row(). After start(span), each
// call of locate() gives the positions of the span's next pixels.
#pragma once

#include <cstring>

#include "kit/core/level.h"
#include "kit/warp/kernel_table.h"

namespace LEVEL {
namespace {

// Takes (x, y, 1) to (X, Y, W), which stands for the point (X / W, Y / W). The last row of an
// affine transform is (0, 0, 1).
struct transform {
  double c[3][3];
};

// Two or three rows of coefficients as a transform.
transform transform_of(const double coeffs[][3], int row_count) {
  transform result = {{{}, {}, {0, 0, 1}}};
  std::memcpy(result.c, coeffs, row_count * sizeof coeffs[0]);
  return result;
}

// Columns, or rows, from the first to the last.
using span = ruk_warp_row_span;

ptrdiff_t length(span pixels) { return ptrdiff_t(pixels.last) - pixels.first + 1; }

// The source positions of some pixels in a row. Only the last batch of a span may be short.
template <class Position>
struct batch {
  static constexpr int capacity = 128;
  alignas(32) Position x[capacity];
  alignas(32) Position y[capacity];
  ptrdiff_t row, column;  // where the first of them goes; rows count from the first that is written
  int count;
  bool ends_span;
};

// The three rows of a transform at one pixel.
struct homogeneous {
  double x, y, w;
};

homogeneous operator+(homogeneous a, homogeneous b) { return {a.x + b.x, a.y + b.y, a.w + b.w}; }

// A transform along the current row of the destination. With `Fused`, level avx2 rounds each
// product and its sum once.
template <bool Fused>
struct row_terms {
  homogeneous across, down;  // the steps to the next column and to the next row
  homogeneous origin;        // at column 0

  row_terms(const transform& t, ptrdiff_t y)
      : across{t.c[0][0], t.c[1][0], t.c[2][0]},
        down{t.c[0][1], t.c[1][1], t.c[2][1]},
        origin(advanced({t.c[0][2], t.c[1][2], t.c[2][2]}, down, y)) {}

  void next_row() { origin = origin + down; }
  homogeneous at(ptrdiff_t x) const { return advanced(origin, across, x); }

 private:
  static homogeneous advanced(homogeneous from, homogeneous step, double times) {
    const auto sum = [=](double start, double each) {
      return Fused ? multiply_add(each, times, start) : each * times + start;
    };
    return {sum(from.x, step.x), sum(from.y, step.y), sum(from.w, step.w)};
  }
};

// How an affine map rounds.
struct affine_sums {
  int lanes = 1;      // so many sums take turns along a span
  bool fused = true;  // see row_terms
  double bias = 0;    // added to the start of a span
};

template <affine_sums Sums>
struct affine_map : row_terms<Sums.fused> {
  static constexpr int lanes = Sums.lanes;
  double x[lanes], y[lanes];

  using row_terms<Sums.fused>::row_terms;

  void start(span xs) {
    for (int lane = 0; lane < lanes; lane++) {
      // The second of two sums starts a step after the first; four start each at its own column.
      const bool follows_first = lanes == 2 && lane == 1;
      const homogeneous at =
          follows_first ? this->at(xs.first) + this->across : this->at(xs.first + lane);
      x[lane] = at.x + Sums.bias;
      y[lane] = at.y + Sums.bias;
    }
  }

  template <class Position>
  void locate(batch<Position>& __restrict positions) {
    const double x_step = lanes * this->across.x;
    const double y_step = lanes * this->across.y;
    for (int i = 0; i < positions.count; i += lanes) {
      for (int lane = 0; lane < lanes; lane++) {
        positions.x[i + lane] = Position(x[lane]);
        positions.y[i + lane] = Position(y[lane]);
        x[lane] += x_step;
        y[lane] += y_step;
      }
    }
  }
};

// Positions in double, with a division for each. Two sums take turns; in a span of odd length they
// begin at the second pixel.
struct perspective_map : row_terms<false> {
  homogeneous current, next, after_next;

  using row_terms::row_terms;

  void start(span xs) {
    current = at(xs.first);
    next = current + across;
    after_next = length(xs) % 2 != 0 ? next + across : current + (across + across);
  }

  void locate(batch<double>& __restrict positions) {
    for (int i = 0; i < positions.count; i++) {
      const double reciprocal = 1 / current.w;
      positions.x[i] = current.x * reciprocal;
      positions.y[i] = current.y * reciprocal;
      current = next;
      next = after_next;
      after_next = current + (across + across);
    }
  }
};

// Positions in float, with one division for two of them. Where one lies on the horizon, the other
// is lost with it.
struct paired_perspective_map : row_terms<true> {
  homogeneous even, odd;

  using row_terms::row_terms;

  void start(span xs) {
    even = at(xs.first);
    odd = even + across;
  }

  // Fills a batch from position `i` on.
  void locate(batch<float>& __restrict positions, int i = 0) {
    const auto put = [&](int index, homogeneous point, double reciprocal) {
      positions.x[index] = float(point.x * reciprocal);
      positions.y[index] = float(point.y * reciprocal);
    };
    for (; i + 2 <= positions.count; i += 2) {
      const double shared = 1 / (even.w * odd.w);
      put(i, even, shared * odd.w);
      put(i + 1, odd, shared * even.w);
      even = even + (across + across);
      odd = odd + (across + across);
    }
    if (i < positions.count) put(i, even, 1 / even.w);
  }
};

}  // namespace
}  // namespace LEVEL
