// Iteratively reweighted least squares. The kit's levels differ in the last bits of decompositions,
// roots and sums. All processors take those of the lowest one, so that they make the same pictures.
#include "registration/robust_solve.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "kit/arith/floats.h"
#include "kit/core/align.h"
#include "kit/matrix/matrix.h"
#include "kit/stat/sum.h"

namespace {

constexpr int element = sizeof(float);

float square(float x) { return x * x; }

float threshold(float scale, float tuning, float usual) {
  return (tuning != 0 ? tuning : usual) * scale;
}

// Moves the values that pass the test to the front and returns their end. There is no branch on the
// test, which residuals would pass at random.
template <class Test>
float* move_to_front(float* first, float* last, Test test) {
  float* end = first;
  for (; first < last; first++) {
    const float value = std::exchange(*first, *end);
    *end = value;
    end += test(value);
  }
  return end;
}

// The upper one of an even number. Quickselect, which sets values equal to the pivot aside only
// when it is the least one.
float median_of(std::span<float> values) {
  float* first = values.data();
  float* last = first + values.size();
  const float* const middle = first + values.size() / 2;
  while (true) {
    const float pivot = first[(last - first) / 2];
    float* cut = move_to_front(first, last, [=](float x) { return x < pivot; });
    if (cut == first) {
      cut = move_to_front(first, last, [=](float x) { return !(x > pivot); });
      if (middle < cut) return pivot;
    }
    (middle < cut ? last : first) = cut;
  }
}

float sum_of(const float* values, int count) {
  float sum = 0;
  (void)sse2::ruk_sum_32f(values, count, &sum, ruk_hint_accurate);
  return sum;
}

double relative_change(const unknowns& from, const unknowns& to, int count) {
  double distance = 0;
  double length = 0;
  for (int j = 0; j < count; j++) {
    distance += std::pow(double(to[j]) - from[j], 2);
    length += std::pow(double(to[j]), 2);
  }
  return std::sqrt(distance) / (std::sqrt(length) + 1e-9);
}

}  // namespace

void qz_lx_weights_linear(std::span<float> values, float scale, float) {
  std::ranges::fill(values, 1 / square(scale));
}

void qz_lx_weights_huber(std::span<float> values, float scale, float tuning) {
  const float k = threshold(scale, tuning, 1.345f);
  for (float& x : values) {
    x = std::abs(x) <= k ? 1 / square(scale) : k / square(scale) / std::abs(x);
  }
}

void qz_lx_weights_tukey(std::span<float> values, float scale, float tuning) {
  const float per_k = 1 / threshold(scale, tuning, 4.685f);
  for (float& x : values) {
    const float d = x * per_k;
    x = std::abs(d) < 1 ? square(d * d - 1) / square(scale) : 0;
  }
}

void qz_lx_weights_cauchy(std::span<float> values, float scale, float tuning) {
  const float k = threshold(scale, tuning, 2.385f);
  for (float& x : values) x = 1 / ((1 + square(x / k)) * square(scale));
}

void qz_lx_weights_l1(std::span<float> values, float scale, float) {
  // An equation that is met exactly would have an infinite weight.
  const float least = scale * std::numeric_limits<float>::epsilon();
  for (float& x : values) x = 1 / (2 * square(scale)) / std::max(std::abs(x), least);
}

weight_function qz_lx_weight_function(std::string_view name) {
  if (name == "huber") return qz_lx_weights_huber;
  if (name == "tukey") return qz_lx_weights_tukey;
  if (name == "cauchy") return qz_lx_weights_cauchy;
  if (name == "L1") return qz_lx_weights_l1;
  return qz_lx_weights_linear;
}

float qz_lx_robust_scale(std::span<float> values) {
  const float median = median_of(values);
  for (float& x : values) x = std::abs(x - median);
  return float(1.4826 * median_of(values));
}

linear_system::linear_system(int most_equations) {
  // The kit's sums go by the alignment of their vectors: each starts at a multiple of 64 bytes.
  const int64_t rows = round_up(most_equations, 16);
  const auto matrices = {&jacobian, &decomposed};
  const auto vectors = {&residuals, &errors, &weights, &roots, &weighted, &scratch};
  memory = new_array<float>(rows * (matrices.size() * max_unknowns + vectors.size()));
  if (!memory) return;

  float* next = memory.get();
  for (float** matrix : matrices) *matrix = std::exchange(next, next + rows * max_unknowns);
  for (float** vector : vectors) *vector = std::exchange(next, next + rows);
}

void linear_system::restart(int unknown_count) {
  width = unknown_count;
  height = 0;
}

void linear_system::add(const equation& row) {
  std::copy_n(row.factors.begin(), width, jacobian + height * width);
  residuals[height++] = row.residual;
}

// Weights from the errors. False if they have no spread: the weights then stay.
bool linear_system::reweigh(weight_function weigh, float tuning) {
  std::copy_n(errors, height, scratch);
  const float scale = qz_lx_robust_scale({scratch, size_t(height)});
  if (!(scale > 0)) return false;
  std::copy_n(errors, height, weights);
  weigh({weights, size_t(height)}, scale, tuning);
  (void)sse2::ruk_sqrt_32f(weights, roots, height);
  return true;
}

// Solves the weighted system. If its columns depend on each other, `x` stays as it is.
bool linear_system::qz_lx_least_squares_qr(unknowns& x) {
  for (int i = 0; i < height; i++) {
    for (int j = 0; j < width; j++) decomposed[i * width + j] = jacobian[i * width + j] * roots[i];
    weighted[i] = residuals[i] * roots[i];
  }

  const int row = width * element;
  return sse2::ruk_matrix_qr_decomp_32f(decomposed, row, element, scratch, decomposed, row, element,
                                        width, height) == rukStsNoErr &&
         sse2::ruk_matrix_qr_back_subst_32f(decomposed, row, element, scratch, weighted, element,
                                            x.data(), element, width, height) == rukStsNoErr;
}

// Notes the errors that `x` leaves, and returns the weighted mean of their squares.
float linear_system::cost_of(const unknowns& x) {
  alignas(64) const unknowns aligned = x;
  (void)sse2::ruk_matrix_mul_mv_32f(jacobian, width * element, element, width, height,
                                    aligned.data(), element, width, errors, element);
  for (int i = 0; i < height; i++) {
    errors[i] = residuals[i] - errors[i];
    scratch[i] = square(roots[i] * errors[i]);
  }
  return sum_of(scratch, height) / sum_of(weights, height);
}

unknowns linear_system::qz_lx_irls_solve(weight_function weigh, float tuning, int most_passes) {
  std::fill_n(weights, height, 1.f);
  std::fill_n(roots, height, 1.f);
  std::copy_n(residuals, height, errors);
  reweigh(weigh, tuning);
  unknowns x = {};
  float cost = std::numeric_limits<float>::max() / 2;

  for (int pass = 0; pass < most_passes; pass++) {
    const unknowns last_x = x;
    const float last_cost = cost;
    if (pass > 0 && !reweigh(weigh, tuning)) break;
    if (!qz_lx_least_squares_qr(x)) break;
    cost = cost_of(x);
    if (cost > last_cost) return last_x;
    if (!(cost < last_cost && cost > 1e-9 && relative_change(last_x, x, width) > 0.001)) break;
  }
  return x;
}
