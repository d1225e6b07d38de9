// Least squares that outliers do not pull: equations are weighted by how well the last solution met
// them, and solved again.
#pragma once

#include <array>
#include <span>
#include <string_view>

#include "base/owned.h"

inline constexpr int max_unknowns = 8;

// The values of the unknowns, or an equation's factors for them. A system uses the first few.
using unknowns = std::array<float, max_unknowns>;

// factors . x = residual
struct equation {
  unknowns factors;
  float residual;
};

// Replaces residuals by their weights. `scale` is the spread of the residuals; `tuning` is the
// multiple of it at which they begin to count as outliers, or 0 for the function's usual one.
using weight_function = void (*)(std::span<float> values, float scale, float tuning);

// The motion search takes Tukey's; the others, and the choice by a name, are for tests.
void qz_lx_weights_linear(std::span<float> values, float scale, float tuning);
void qz_lx_weights_huber(std::span<float> values, float scale, float tuning);
void qz_lx_weights_tukey(std::span<float> values, float scale, float tuning);
void qz_lx_weights_cauchy(std::span<float> values, float scale, float tuning);
void qz_lx_weights_l1(std::span<float> values, float scale, float tuning);

// By the names "huber", "tukey", "cauchy" and "L1"; any other gives the linear one.
weight_function qz_lx_weight_function(std::string_view name);

// The standard deviation that normal values with the same median absolute deviation would have.
// There is at least one value, and all are overwritten.
float qz_lx_robust_scale(std::span<float> values);

// Equations J x = r, and the memory that it takes to solve them. One object serves many systems.
class linear_system {
 public:
  // Without memory it tests false, and nothing else may be asked of it.
  explicit linear_system(int most_equations);
  explicit operator bool() const { return bool(memory); }

  // Drops all equations, for others in so many unknowns.
  void restart(int unknown_count);
  void add(const equation& row);

  bool is_overdetermined() const { return height > width; }

  // The solution is expected near 0: the first pass has weights by what 0 leaves, so that outliers
  // pull it no more than later ones. Passes end when they no longer lower the cost or change the
  // solution. Where not even the first can solve the system, every unknown is 0.
  unknowns qz_lx_irls_solve(weight_function weigh, float tuning, int most_passes);

 private:
  bool reweigh(weight_function weigh, float tuning);
  bool qz_lx_least_squares_qr(unknowns& x);
  float cost_of(const unknowns& x);

  int width = 0;
  int height = 0;
  owned_array<float> memory;

  // Matrices, row after row.
  float* jacobian = nullptr;
  float* decomposed = nullptr;
  // Vectors.
  float* residuals = nullptr;
  float* errors = nullptr;  // r - J x
  float* weights = nullptr;
  float* roots = nullptr;  // of the weights
  float* weighted = nullptr;
  float* scratch = nullptr;
};
