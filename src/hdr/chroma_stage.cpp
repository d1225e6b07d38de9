// Defaults and tuning of the chroma ramps, their form for shifts, and the blend that they weigh.
#include "hdr/chroma_stage.h"

#include <algorithm>
#include <bit>

#include "util/plane_ops.h"
#include "util/scalar_math.h"

namespace {

// A tuning byte chooses an entry by bands of 50.
constexpr int band_width = 50;
// Six entries cover the whole byte, as 255 / 50 is 5. A byte of 195 falls in band 3 and gives a
// weight of 50.
constexpr int32_t highlight_weights[] = {125, 100, 75, 50, 25, 0};
constexpr int32_t ramp_widths[] = {8, 16, 32, 64, 128, 128};

}  // namespace

// The count includes the first frame, which has no stage: two stages make three frames. On failure
// the stages stay as they were.
qz_lx_algo_status qz_lx_chroma_blend_default_config(std::span<qz_lx_chroma_stage> stages) {
  const size_t frame_count = stages.size() + 1;
  LX_CHECK(frame_count >= 2 && frame_count <= 5, QZ_LX_ALGO_FAILED, QZ_LX_CHROMA,
           "Unsupported number of frames!!!");
  std::ranges::fill(stages, qz_lx_chroma_stage{230, 250, 255, 50});
  // Here the second ramp falls from 255 to 0, so the last frame adds nothing where it is bright.
  if (frame_count == 3) stages[1] = {80, 120, 255, 0};
  return QZ_LX_ALGO_OK;
}

void qz_lx_chroma_tune_highlights_sat(uint8_t value, qz_lx_chroma_stage& stage) {
  stage.weight_above = highlight_weights[value / band_width];
}

// Moves only the start, so `ramp_end` must be set before. With an end of 250, a byte of 95 gives a
// width of 16 and a start of 234.
void qz_lx_chroma_tune_transient_width(uint8_t value, qz_lx_chroma_stage& stage) {
  stage.ramp_start = stage.ramp_end - ramp_widths[value / band_width];
}

void qz_lx_chroma_stages_to_segments(std::span<const qz_lx_chroma_stage> stages,
                                     qz_lx_chroma_segment* segments) {
  for (const auto [start, end, below, above] : stages) {
    // Rounds the width down to a power of two: 230 to 250 is 20 wide, becomes 16 with a shift of
    // 4, and ends at 246. The floor of 1 keeps the shift from going negative when the ramp is
    // empty.
    const int32_t shift = std::bit_width(unsigned(std::max(end - start, 1))) - 1;
    *segments++ = {start, below, above, start + (1 << shift), above - below, shift};
  }
}

weight_table ramp_weights(const qz_lx_chroma_segment& segment) {
  const auto [start, below, above, end, slope, shift] = segment;
  weight_table table;
  for (int x = 0; x < 256; x++) {
    // Worked out for each x but used only inside the ramp. A slope of -255 with a shift of 5 and a
    // start of 80 gives about -64 at 88, so 255 drops to 191.
    const int32_t rise = qz_lx_round_shift((x - start) * slope, shift);
    table[x] = x < start ? below : x < end ? below + rise : above;
  }
  return table;
}

void weigh(rgb_planes<const uint8_t> codes, const weight_table& table, plane<uint8_t> weights) {
  const auto weight = [&](uint8_t r, uint8_t g, uint8_t b) { return table[std::max({r, g, b})]; };
  transform_plane(weights, weight, codes.r, codes.g, codes.b);
}

void qz_lx_chroma_alpha_blend(plane<const uint16_t> fresh, plane<const uint16_t> running,
                              plane<const uint8_t> weights, plane<uint16_t> dst) {
  const auto mix = [](int32_t value, int32_t so_far, int32_t weight) {
    // The running value goes first here, though the passes deliver the fresh one first; swapped,
    // the shares would be reversed.
    return blended_sample(so_far, value, weight, 8);
  };
  transform_plane(dst, mix, fresh, running, weights);
}
