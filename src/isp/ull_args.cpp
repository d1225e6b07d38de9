// The layouts of the ULL firmware's blocks, and how they are filled.
#include "isp/ull_args.h"

#include <algorithm>
#include <cmath>

#include "util/scalar_math.h"

namespace {

// Writes what the MFNR and SCE firmware reads: a block of scalars and a set of lookup tables. The
// assertions pin both layouts at compile time. Each fill function checks the frames' addresses,
// takes a fresh block, cuts the frame into parts and then computes or copies the tables. An
// address of 0 ends it with false before any table is written. regions() counts from the parts, so
// it means something only after the fill.
void tabulate_slopes(byte_indexed& table, int32_t epsilon) {
  table.tabulate([=](int quarter) {
    const double variance = 4 * quarter;
    const double slope = 16384 * variance / (variance + epsilon);
    // The comparison also turns the NaN of 0 / 0, when variance and epsilon are both 0, into 0.
    // The cap keeps 14 bits, as an epsilon of 0 would give 16384. With an epsilon of 100, quarter
    // 25 gives one half, 8192.
    return slope > 0 ? std::min(std::floor(slope + 0.5), 16383.0) : 0;
  });
}

// No difference has the full weight, even where there is no noise.
void tabulate_weights(byte_indexed& table, double level, double level_of_base) {
  const double variance = level * level + level_of_base * level_of_base;
  table.tabulate([=](int difference) {
    // A difference of 0 is set apart because both levels may be 0, and 0 / 0 is NaN. Levels 6 and
    // 8 make a variance of 100, so a difference of 5 has the exponent -5 and a weight of about 55.
    const double exponent = difference == 0 ? 0 : -20.0 * difference * difference / variance;
    return 8191 * float(std::exp(exponent));
  });
}

// What the firmware divides with: one / i, in 13 bits.
template <int Entries>
void qz_lx_mfnr_reciprocal_lut(replicated_table<Entries>& table, double one) {
  // Entry 0 repeats entry 1 instead of dividing by zero.
  table.tabulate([=](int i) { return std::min(round_half_away(one / std::max(i, 1)), 8191); });
}

}  // namespace

#define BLOCK mfnr_fw_params
static_assert(sizeof(BLOCK) == 108 && sizeof(BLOCK::tables) == 45056);
static_assert(FIELD_AT(12, frame) && FIELD_AT(24, count) && FIELD_AT(28, base_index) &&
              FIELD_AT(32, deghost_threshold) && FIELD_AT(44, passes[0].columns) &&
              FIELD_AT(52, passes[0].rows) && FIELD_AT(56, passes[0].per_region) &&
              FIELD_AT(64, passes[1].columns) && FIELD_AT(80, last_part_width) &&
              FIELD_AT(84, last_block_height) && FIELD_AT(88, frame_addr) &&
              FIELD_AT(100, scratch_addr) && FIELD_AT(104, output_addr));
static_assert(TABLE_AT(8192, chroma_slope) && TABLE_AT(16384, weights) &&
              TABLE_AT(32768, reciprocal) && TABLE_AT(36864, fine_reciprocal));
#undef BLOCK

int mfnr_fw_params::regions() const {
  const auto of = [](parts pass) { return parts_of(pass.columns * pass.rows, pass.per_region); };
  return of(passes[0]) + of(passes[1]);
}

bool fw_init_set_args_mfnr(fw_args<mfnr_fw_params>& args, const mfnr_params& params,
                           std::span<const device_frame> frames, const extension_frames& result) {
  const auto& [output, scratch] = result;
  LX_CHECK(output.address != 0 && scratch.address != 0, false, QZ_LX_LOGGER,
           "ERROR: Bad arguments!");
  mfnr_fw_params& block = args.fresh_block();
  block.frame = geometry_of(output);
  // Further frames are dropped without an error, and their addresses are not checked.
  block.count = std::min(int(frames.size()), mfnr_fw_params::most_frames);
  // A factor of 1 gives 4096, half of the base frame's full weight; fractions are cut off.
  block.deghost_threshold = int32_t(4096 * params.deghost_params.deghost_factor);
  // per_region is left out here and below, and so keeps its default of 1.
  block.passes[0] = {.columns = parts_of(output.width, 1792),
                     .rows = parts_of(output.height, 2448)};
  block.passes[1] = {.columns = parts_of(output.width, 256), .rows = parts_of(output.height, 3104)};
  // This goes with the 256 of the second pass; the two have to change together.
  block.last_part_width = last_part_of(output.width, 256);
  block.last_block_height = last_part_of(output.height, 8);
  for (int i = 0; i < block.count; i++) {
    LX_CHECK(frames[i].address != 0, false, QZ_LX_LOGGER, "ERROR: Bad memeory!");
    block.frame_addr[i] = frames[i].address;
  }
  block.scratch_addr = scratch.address;
  block.output_addr = output.address;

  mfnr_fw_params::tables& tables = args.tables();
  tabulate_slopes(tables.luma_slope, params.mfnr_luma_filter.epsilon);
  tabulate_slopes(tables.chroma_slope, params.mfnr_chroma_filter.epsilon);
  const auto& levels = params.luma_noise_levels.level;
  // Frame 0 has no table of its own, hence i - 1; its level enters both.
  for (int i : {1, 2}) tabulate_weights(tables.weights[i - 1], levels[i], levels[0]);
  qz_lx_mfnr_reciprocal_lut(tables.reciprocal, 1 << 13);
  // Twice the numerator of the table above: entry 3 is 5461 here and 2731 there, but entries 0 to
  // 2 are all cut to 8191.
  qz_lx_mfnr_reciprocal_lut(tables.fine_reciprocal, 1 << 14);
  return true;
}

#define BLOCK sce_fw_params
static_assert(sizeof(BLOCK) == 156 && sizeof(BLOCK::tables) == 24576);
// The reserved members fill bytes 36 to 43 and 52 to 55; without them the later offsets would
// shift.
static_assert(FIELD_AT(12, frame) && FIELD_AT(24, scratch) && FIELD_AT(44, columns) &&
              FIELD_AT(56, rows) && FIELD_AT(64, per_region) && FIELD_AT(72, local.g0) &&
              FIELD_AT(76, local.g1) && FIELD_AT(80, local.thr0) && FIELD_AT(84, local.thr1) &&
              FIELD_AT(88, global) && FIELD_AT(104, chroma) && FIELD_AT(120, highlights_thr) &&
              FIELD_AT(124, de_linear_thr_high) && FIELD_AT(128, de_max_gain) &&
              FIELD_AT(132, de_gain_slope) && FIELD_AT(136, chroma_sat) &&
              FIELD_AT(140, chroma_offset) && FIELD_AT(144, scratch_addr) &&
              FIELD_AT(148, input_addr) && FIELD_AT(152, output_addr));
static_assert(TABLE_AT(8192, gce_gain) && TABLE_AT(16384, reciprocal));
#undef BLOCK

int sce_fw_params::regions() const {
  const auto of = [&](int pass) { return parts_of(columns[pass] * rows[pass], per_region[pass]); };
  return of(0) + of(1);
}

bool fw_init_set_args_sce(fw_args<sce_fw_params>& args, const qz_lx_sce_settings& settings,
                          const device_frame& input, const extension_frames& result) {
  const auto& [output, scratch] = result;
  LX_CHECK(input.address != 0 && output.address != 0 && scratch.address != 0, false,
           QZ_LX_FW_INIT_SCE, "ERROR: Bad arguments!");
  const sce_ref_params params = sce_ref_params_of(settings);
  sce_fw_params& block = args.fresh_block();
  block.frame = geometry_of(input);
  // The scratch frame may differ in size from the input, so its geometry is passed too.
  block.scratch = geometry_of(scratch);
  block.columns[0] = parts_of(input.width, 256);
  block.columns[1] = parts_of(input.width, 1920);
  block.rows[0] = parts_of(input.height, 3936);
  // Only the height is halved: NV12 has one row of chroma for two of luma, but each is as wide in
  // bytes, so 1920x1080 has 540 rows of 1920.
  block.rows[1] = parts_of(input.height / 2, 3936);
  block.local = params.local;
  block.global = params.global;
  block.chroma = params.chroma;
  block.highlights_thr = params.highlights_thr;
  block.de_linear_thr_high = params.de_linear_thr_high;
  block.de_max_gain = params.de_max_gain;
  block.de_gain_slope = params.de_gain_slope;
  block.chroma_sat = params.chroma_sat;
  block.chroma_offset = params.chroma_offset;
  block.scratch_addr = scratch.address;
  block.input_addr = input.address;
  block.output_addr = output.address;
  args.tables().gce_curve.assign(params.gce_curve);
  args.tables().gce_gain.assign(params.gce_gain);
  args.tables().reciprocal.assign(params.reciprocal);
  return true;
}
