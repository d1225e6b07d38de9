// The tables behind the deghosting's defaults and its two tuning bytes.
#include "hdr/deghost_config.h"

#include <tuple>

namespace {

// A tuning byte chooses a row by bands of 50; beyond the last row the map is off.
constexpr int band_width = 50;
constexpr int band_count = 5;
constexpr uint8_t default_byte = 145;

// Low, high and erode gain: for the dark frame, and for the bright one.
using thresholds = std::tuple<uint8_t, uint8_t, uint8_t>;

// clang-format off
constexpr thresholds luma_bands[band_count][2] = {
    {{0,  5, 16}, { 0,  5, 16}},
    {{2,  8, 20}, { 5, 12, 30}},
    {{5, 12, 20}, { 5, 17, 40}},
    {{5, 12, 20}, { 5, 17, 64}},
    {{5, 12, 20}, {10, 20, 64}},
};
constexpr thresholds chroma_bands[band_count][2] = {
    {{0,  5, 16}, { 0,  5, 16}},
    {{2,  8, 20}, { 2,  8, 40}},
    {{5, 10, 30}, { 5, 10, 64}},
    {{5, 12, 30}, { 5, 15, 64}},
    {{5, 12, 30}, {10, 30, 64}},
};
// clang-format on
constexpr int32_t bright_channel_lows[band_count] = {0, 0, 3, 5, 10};

bool is_bright(const qz_lx_deghost_config& config) { return config.direction >= 0; }

}  // namespace

qz_lx_deghost_config qz_lx_deghost_default_config(int32_t direction) {
  qz_lx_deghost_config config = {};
  config.direction = direction;
  if (is_bright(config)) {
    config.channel_ranges.fill({0, 245});
  } else {
    config.channel_ranges.fill({0, 230});
    config.joint_saturation = config.reliability_map = config.highlight_ramp = 1;
    config.highlight_ramp_count = 5;
  }
  qz_lx_deghost_tune_luma(default_byte, {&config, 1});
  qz_lx_deghost_tune_chroma(default_byte, {&config, 1});
  return config;
}

void qz_lx_deghost_tune_luma(uint8_t dg_luma_thr, std::span<qz_lx_deghost_config> configs) {
  const int band = dg_luma_thr / band_width;
  for (qz_lx_deghost_config& config : configs) {
    if (band == band_count) {
      config.luma_dilate_gain = 0;
      continue;
    }
    std::tie(config.luma_low, config.luma_high, config.luma_erode_gain) =
        luma_bands[band][is_bright(config)];
    if (!is_bright(config)) continue;
    for (level_range& range : config.channel_ranges) range.low = bright_channel_lows[band];
  }
}

void qz_lx_deghost_tune_chroma(uint8_t dg_chroma_thr, std::span<qz_lx_deghost_config> configs) {
  const int band = dg_chroma_thr / band_width;
  for (qz_lx_deghost_config& config : configs) {
    if (band == band_count) {
      config.chroma_dilate_gain = 0;
      continue;
    }
    std::tie(config.chroma_low, config.chroma_high, config.chroma_erode_gain) =
        chroma_bands[band][is_bright(config)];
  }
}
