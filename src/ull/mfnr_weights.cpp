// The weights of a burst, a row of blocks at a time, and the ghost map that follows from them.
#include "ull/mfnr_weights.h"

#include <cmath>

#include "kit/kit.h"
#include "ull/mfnr_loops.h"
#include "util/plane_ops.h"
#include "util/resize_plane.h"
#include "util/tiles.h"

namespace {

constexpr uint16_t full_weight = 1 << mfnr_weight_bits;

// Along an axis of `length` pixels, the one around which a block is measured. Blocks lie in tiles
// of 40. Those of the last tile share the pixels that are left over, so their centres drift.
int centre_of(int block, int length) {
  constexpr int tile = 40;
  const int blocks = length / mfnr_block_size;
  const int regular = (blocks - 1) / tile * tile;
  if (block < regular) return block * mfnr_block_size + mfnr_block_size / 2 - 1;
  const int start = regular * mfnr_block_size;
  return start + ((2 * (block - regular) + 1) * (length - start) - 1) / (2 * (blocks - regular));
}

// What turns a mean squared difference into the exponent of a weight, in units of 2^-13. Only the
// low 16 bits of the variance count.
int16_t exponent_factor(const qz_lx_noise_levels& levels, int frame) {
  const double own = levels.level[frame], base = levels.level[0];
  const double variance = std::ceil(own * own + base * base);
  const uint16_t divisor = variance <= INT32_MAX ? int32_t(variance) : 0;
  if (divisor == 0) return 0;
  return std::clamp<float>(-levels.weight_scale * full_weight / divisor, INT16_MIN, INT16_MAX);
}

// What a worker needs for a row of blocks.
struct weight_scratch {
  owned_array<int32_t> centres;
  owned_array<int32_t> column_sums;
  owned_array<uint16_t> totals;

  weight_scratch(int width, int blocks)
      : centres(new_array<int32_t>(blocks)),
        column_sums(new_array<int32_t>(width + 2 * difference_radius)),
        totals(new_array<uint16_t>(blocks)) {
    for (int i = 0; centres && i < blocks; i++) centres[i] = centre_of(i, width);
  }

  explicit operator bool() const { return centres && column_sums && totals; }
};

// The kit's calls cannot fail: the row is not empty, and no total is below the base frame's weight.
void calculate_weights_row(const qz_lx_noise_levels& levels,
                           std::span<const yuv_planes<uint8_t>> frames, const mfnr_weights& weights,
                           int row, const weight_scratch& scratch) {
  const plane<const uint8_t> base = frames[0].y;
  const ruk_size size = {weights[0].width, 1};
  const int step = weights[0].step;
  uint16_t* const totals = scratch.totals.get();
  std::fill_n(weights[0][row], size.width, full_weight);
  std::fill_n(totals, size.width, full_weight);

  for (int i = 1; i < std::ssize(frames); i++) {
    int16_t* const values = reinterpret_cast<int16_t*>(weights[i][row]);
    mean_squared_differences(frames[i].y, base, centre_of(row, base.height), scratch.centres.get(),
                             values, size.width, scratch.column_sums.get());
    (void)ruk_mul_c_16s_c1_sfs(values, step, exponent_factor(levels, i), values, step, size,
                               mfnr_weight_bits);
    (void)ruk_exp_16s_c1_sfs(values, step, values, step, size, -mfnr_weight_bits);
    (void)ruk_add_16u_c1_sfs(totals, step, weights[i][row], step, totals, step, size, 0);
  }
  for (int i = 0; i < std::ssize(frames); i++) {
    uint16_t* const values = weights[i][row];
    (void)ruk_div_16u_c1_sfs(totals, step, values, step, values, step, size, -mfnr_weight_bits);
  }
}

// Where the base frame weighs more than the limit, the others disagree with it. A weight that meets
// the limit exactly is kept, as far as a byte holds it.
uint8_t ghost_mark(uint16_t base_weight, uint16_t limit) {
  if (base_weight < limit) return no_ghost;
  return base_weight > limit || base_weight < no_ghost ? 0 : converted_sample<uint8_t>(base_weight);
}

}  // namespace

qz_lx_algo_status calculate_weights(const qz_lx_noise_levels& levels,
                                    std::span<const yuv_planes<uint8_t>> frames,
                                    const mfnr_weights& weights) {
  const auto make_scratch = [&] { return weight_scratch(frames[0].y.width, weights[0].width); };
  const auto weigh = [&](const weight_scratch& scratch, int row) {
    calculate_weights_row(levels, frames, weights, row, scratch);
  };
  return platform::all_or_none(weights[0].height, make_scratch, weigh) ? QZ_LX_ALGO_OK
                                                                       : QZ_LX_ALGO_NO_MEMORY;
}

qz_lx_algo_status qz_lx_ghost_map_weights(const qz_lx_ghost_map_params& params,
                                          plane<const uint16_t> base_weight,
                                          plane<uint8_t> ghosts) {
  const ruk_size size = base_weight.size();
  const ruk_size box = square_mask(params.box_radius);
  int buffer_size;
  const ruk_status query =
      ruk_filter_box_border_get_buffer_size(size, box, ruk_8u, 1, &buffer_size);
  LX_CHECK(query == rukStsNoErr, QZ_LX_ALGO_FAILED, QZ_LX_MFNR_DEGHOSTING, "%s",
           ruk_get_status_string(query));

  const int reach = params.min_radius;
  const owned_array<uint8_t> buffer = new_array<uint8_t>(buffer_size);
  const owned_plane<uint8_t> marks(size);
  const owned_plane<uint8_t> bordered(size.width + 2 * reach, size.height + 2 * reach);
  LX_CHECK(buffer && marks && bordered, QZ_LX_ALGO_NO_MEMORY, QZ_LX_MFNR_DEGHOSTING,
           "Memory allocation failed.");

  const uint16_t limit = int32_t(params.deghost_factor * (full_weight / 2));
  const auto mark = [=](uint16_t weight) { return ghost_mark(weight, limit); };
  transform_plane(marks, mark, base_weight);
  copy_window(marks, {-reach, -reach}, bordered);
  const bool failed =
      ruk_filter_min_8u_c1(bordered.data, bordered.step, marks.data, marks.step, size,
                           square_mask(reach), {0, 0}) ||
      ruk_filter_box_border_8u_c1(marks.data, marks.step, marks.data, marks.step, size, box,
                                  ruk_border_repl, nullptr, buffer.get()) ||
      qz_lx_resize_plane_8u(marks, ghosts, ruk_interp_linear, ruk_border_repl);
  return failed ? QZ_LX_ALGO_FAILED : QZ_LX_ALGO_OK;
}
