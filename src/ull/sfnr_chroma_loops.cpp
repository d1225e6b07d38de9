// A register of positions takes in all its neighbours at once. Every weight is a bell curve,
// written as a power of two.
#include "ull/sfnr_chroma_loops.h"

#include <numbers>

#include "ull/float_plane.h"
#include "util/lanes.h"

namespace LEVEL {
namespace {

static_assert(float_lanes - 1 <= sfnr_chroma_overrun);

LX_INLINE floats at_least(floats value, float limit) {
  return KIT_WIDEST(max_ps)(value, floats{} + limit);
}

// 2^x within 3e-7 of itself, for x up to 0. It falls no lower than 2^-40: beside the weight 1 of
// the centre that is nothing, and products of such weights are not yet denormal and slow.
LX_INLINE floats power_of_two(floats x) {
  constexpr float no_fractions = 3 << 22;  // a sum with it ends in the bits of the nearest integer
  x = at_least(x, -40);
  const floats whole = x + no_fractions;
  const floats rest = x - (whole - no_fractions);
  // The series of e^(rest ln 2).
  floats power = rest * 1.5403530e-4f + 1.3333558e-3f;
  power = power * rest + 9.6181291e-3f;
  power = power * rest + 5.5504109e-2f;
  power = power * rest + 2.4022651e-1f;
  power = power * rest + 6.9314718e-1f;
  power = power * rest + 1;
  return floats(ints(power) + (ints(whole) << 23));
}

// The f of 2^(f d^2) = e^(-d^2 / (2 sigma^2 variance)). A bell without width leaves only d = 0.
LX_INLINE floats falloff(float sigma, floats variance = floats{} + 1) {
  return -std::numbers::log2e_v<float> / at_least(2 * sigma * sigma * variance, 1e-30f);
}

struct colours {
  floats y, u, v;

  LX_INLINE colours operator-(colours other) const {
    return {y - other.y, u - other.u, v - other.v};
  }
};

struct colour_bell {
  floats luma_falloff, chroma_falloff;

  LX_INLINE floats operator()(colours away) const {
    return power_of_two(away.y * away.y * luma_falloff +
                        (away.u * away.u + away.v * away.v) * chroma_falloff);
  }
};

LX_INLINE void filter(const qz_lx_sfnr_chroma_settings& settings, yuv_planes<const float> guide,
                      ptrdiff_t x, int y, floats variance, float* u, float* v) {
  const auto colours_at = [&](int right, int down) {
    const int row = clamp(y + down, 0, guide.y.height - 1);
    const auto of = [&](plane<const float> it) { return load<floats>(it[row] + x + right); };
    return colours{of(guide.y), of(guide.u), of(guide.v)};
  };
  const colours centre = colours_at(0, 0);
  const colours black = {floats{}, floats{} + 0.5f, floats{} + 0.5f};
  const colour_bell darkness = {falloff(settings.edge_sigma_y), falloff(settings.edge_sigma_uv)};
  const floats lobe = (1 - darkness(centre - black)) * settings.edge_enhancement;
  const colour_bell likeness = {falloff(settings.sigma_y, variance),
                                falloff(settings.sigma_uv, variance)};
  const floats distance_falloff = falloff(settings.sigma_d, variance);

  floats sum_u = {}, sum_v = {}, total = floats{} + 1;
  const auto take = [&](int right, int down, floats nearness) {
    const colours away = colours_at(right, down) - centre;
    const floats weight = nearness * (likeness(away) * (1 + lobe) - lobe);
    sum_u += weight * away.u;
    sum_v += weight * away.v;
    total += absolute(weight);
  };
  // A quarter of the window, turned four times about the centre.
  for (int i = 1; i <= settings.filter_radius; i++) {
    for (int j = 0; j <= settings.filter_radius; j++) {
      const floats nearness = power_of_two(float(i * i + j * j) * distance_falloff);
      take(i, j, nearness);
      take(-j, i, nearness);
      take(-i, -j, nearness);
      take(j, -i, nearness);
    }
  }
  store(u + x, sum_u / total + centre.u);
  store(v + x, sum_v / total + centre.v);
}

}  // namespace

[[gnu::flatten]] void sfnr_chroma_row(const qz_lx_sfnr_chroma_settings& settings,
                                      const yuv_planes<const float>& guide, int y,
                                      const float* noise, float* u, float* v) {
  const float averaged = 1.0f / float(4 * settings.ds_ratio * settings.ds_ratio);
  const ptrdiff_t width = guide.y.width;
  for (ptrdiff_t x = 0; x < width; x += float_lanes) {
    filter(settings, guide, x, y, load<floats>(noise + x) * averaged, u, v);
  }
  for (ptrdiff_t x = 0; x < width; x++) u[x] = qz_lx_float_quantize(8, 8, u[x]);
  for (ptrdiff_t x = 0; x < width; x++) v[x] = qz_lx_float_quantize(8, 8, v[x]);
}

void round_to_bytes(const float* __restrict samples, uint8_t* __restrict rounded, int count) {
  for (ptrdiff_t x = 0; x < count; x++) rounded[x] = nearest_byte(samples[x]);
}

}  // namespace LEVEL
