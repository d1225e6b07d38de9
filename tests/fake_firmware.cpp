// The firmware of the stand-in. Each program reads all that it needs from its blocks, scribbles
// over the work memory that it is given, and leaves the arithmetic to the reference where there is
// one.
#include <cmath>
#include <cstring>
#include <numeric>

#include "fake_unit.h"
#include "hdr/chroma_blend_ref.h"
#include "hdr/deghost_ref.h"
#include "hdr/luma_blend_ref.h"
#include "isp/hdr_args.h"
#include "isp/ull_args.h"
#include "isp/warp_args.h"
#include "kit/warp/warp.h"
#include "registration/multires_pyramid.h"
#include "registration/plane_warp.h"
#include "util/frame_convert.h"
#include "util/owned_plane.h"
#include "util/tiles.h"

namespace {

// Every copy of an entry is the same.
template <int Entries, class T>
void read(const replicated_table<Entries>& table, T* entries) {
  // The comparison is shifted by one copy, so each copy is checked against the next and one call
  // covers the row. Entries should be a multiple of 8, as a remainder would not be read.
  for (int row = 0; row < Entries / 8; row++) {
    const auto& copies = table.rows[row];
    EXPECT_EQ(std::memcmp(copies[0], copies[1], sizeof copies - sizeof copies[0]), 0);
    std::copy_n(copies[0], 8, entries + 8 * row);
  }
}

// Runs the unit's programs on the host. run_fake_firmware() tries the families by the start of the
// name, and run_if() checks the sizes of the arguments and calls the run() that fits the type of
// the block. That run() turns the block's addresses into memory through the unit, copies nv12
// inputs to planar frames where the arithmetic needs them, and stores its result through write()
// or straight in place. Results pass from one program to the next through the unit's memory:
// chromaproc, for one, expects finished luma in its output.
class programs {
 public:
  programs(const fake_unit& unit, bool is_extension) : unit(unit), is_extension(is_extension) {}

  void run(const multires_params& block, const multires_params::tables& tables) const {
    EXPECT_LE(block.levels, 6);
    const auto [width, height, stride] = block.frame;
    const ruk_size extent =
        pyramid_extent({width, height}, block.levels, pyramid_layout::three_taps);
    for (int i = 0; i < block.count; i++) {
      qz_lx_hist256 mapping = {};
      std::iota(mapping.levels, mapping.levels + 257, 0);
      read(tables.mapping[i], mapping.lut);
      const qz_frame frame = nv12_at(block.frame_addr[i], block.frame);
      // Width, height and format stay those of the frame. The stride, a multiple of 32, and the
      // data become the pyramid's.
      qz_frame pyramid = frame;
      pyramid.stride = parts_of(extent.width, 32) * 32;
      pyramid.data = unit.resolve(block.pyramid_addr[i], pyramid.stride * extent.height);
      EXPECT_EQ(qz_lx_build_multires_pyramid(&frame, &mapping, block.levels, &pyramid), 0);
    }
  }

  void run(const warping_params& block, const no_tables&) const {
    for (int i = 0; i < block.count; i++) {
      // A copy, because the warped frame is stored back over input_addr. The block's output serves
      // as work memory here and is scribbled over.
      const owned_frame source = planar_at(block.input_addr[i], block.input);
      scribble(nv12_at(block.output_addr, block.output));
      write(block.input_addr[i], block.input, [&](const qz_frame& warped) {
        for (int c = 0; c < 3; c++) {
          warp(block, i, planes_of(*source)[c], planes_of(warped)[c], c == 0 ? 1 : 2);
        }
        return 0;
      });
    }
  }

  void run(const deghost_fw_params& block, const deghost_fw_params::tables& tables) const {
    for (int i = 0; i < block.count; i++) {
      qz_lx_deghost_params params = {};
      // Back from fixed point to the gains of the reference: a luma_erode_factor of 512 gives 9,
      // and a luma_dilate_factor of 4096 gives 81.
      params.luma_erode_gain = parts_of(block.luma_erode_factor[i] * 9, 512);
      params.chroma_erode_gain = parts_of(block.chroma_erode_factor[i] * 9, 512);
      params.luma_dilate_gain = parts_of(block.luma_dilate_factor[i] * 81, 4096);
      params.chroma_dilate_gain = parts_of(block.chroma_dilate_factor[i] * 81, 4096);
      params.luma_ramp = {block.luma_ramp.low[i], block.luma_ramp.high[i], block.luma_ramp_gain[i],
                          block.luma_ramp_shift[i]};
      params.chroma_ramp = {block.chroma_ramp.low[i], block.chroma_ramp.high[i],
                            block.chroma_ramp_gain[i], block.chroma_ramp_shift[i]};
      params.joint_saturation = params.reliability_map = block.reliability_map[i];
      for (int c = 0; c < 3; c++) {
        read(tables.matching[i][c], params.luts[c]);
        params.ref_bounds[c] = {block.ref_bounds[c].low[i], block.ref_bounds[c].high[i]};
        params.other_bounds[c] = {block.other_bounds[c].low[i], block.other_bounds[c].high[i]};
      }
      const owned_frame reference = planar_at(block.reference_addr[i], block.frame);
      const owned_frame other = planar_at(block.aligned_addr[i], block.frame);
      write(block.output_addr[i], block.frame, [&](const qz_frame& result) {
        return qz_lx_deghost_selection_blend(planes_of(*reference), planes_of(*other),
                                             planes_of(result), params);
      });
    }
  }

  void run(const lumaproc_params& block, const lumaproc_params::tables& tables) const {
    const auto [width, height, stride] = block.frame;
    for (const uint32_t address : {block.input_pyramid_addr[0], block.input_pyramid_addr[1],
                                   block.input_pyramid_addr[2], block.output_pyramid_addr}) {
      scribble(nv12_at(address, {width, height / 2, stride}));
    }
    qz_lx_luma_weights weights;
    qz_frame inputs[3] = {};
    for (int i = 0; i < 2; i++) read(tables.weights[i], weights.tables[i].data());
    for (int i = 0; i < block.count; i++) inputs[i] = nv12_at(block.input_addr[i], block.frame);
    EXPECT_EQ(qz_lx_luma_blend(inputs, block.levels, 5, block.sharpening_levels, block.sharpness,
                               weights, nv12_at(block.output_addr, block.frame)),
              0);
  }

  void run(const chromaproc_params& block, const chromaproc_params::tables& tables) const {
    tone_luts tone;
    // forward is only borrowed to compare the reciprocal table with the library's. The next read
    // replaces it.
    read(tables.reciprocal, tone.forward.data());
    EXPECT_EQ(tone.forward, qz_lx_hdr_reciprocal_lut());
    read(tables.forward, tone.forward.data());
    read(tables.inverse, tone.inverse.data());
    qz_lx_chroma_segment segments[2];
    for (int i = 0; i < 2; i++) {
      segments[i] = {block.start[i], block.weight_below[i], block.weight_above[i],
                     block.end[i],   block.slope[i],        block.shift[i]};
    }
    owned_frame inputs[3];
    for (int i = 0; i < 3; i++) inputs[i] = planar_at(block.input_addr[i], block.frame);
    // The luma is already at output_addr. The planar result starts as a copy of that frame, so
    // luma that the blend leaves alone is stored back as it was.
    write(block.output_addr, block.frame, [&](const qz_frame& result) {
      return qz_lx_chroma_blend(std::array{*inputs[0], *inputs[1], *inputs[2]},
                                luma_of(nv12_at(block.output_addr, block.frame)), result, segments,
                                tone);
    });
  }

  // Blocks of 8 x 8 are weighed by the difference of their mean luma from that of the base frame.
  void run(const mfnr_fw_params& block, const mfnr_fw_params::tables& tables) const {
    scribble(
        nv12_at(block.scratch_addr, {block.frame.width, block.frame.height, block.frame.width}));
    // Entry 0 of the first row is 8191 and the rest are 0. So frame 0 has its weight where its
    // mean equals that of the base frame, and none elsewhere.
    int weights[3][256] = {{8191}};
    for (int i : {1, 2}) read(tables.weights[i - 1], weights[i]);
    std::vector<owned_frame> frames;
    for (int i = 0; i < block.count; i++)
      frames.push_back(planar_at(block.frame_addr[i], block.frame));
    write(block.output_addr, block.frame, [&](const qz_frame& result) {
      const tile_grid grid = {luma_of(result).size(), {8, 8}};
      for (int i = 0; i < grid.count(); i++) merge(block, frames, weights, grid[i], result);
      return 0;
    });
  }

  void run(const sce_fw_params& block, const sce_fw_params::tables& tables) const {
    scribble(nv12_at(block.scratch_addr, block.scratch));
    sce_ref_params params = {block.local,
                             block.global,
                             block.chroma,
                             block.highlights_thr,
                             block.de_linear_thr_high,
                             block.de_max_gain,
                             block.de_gain_slope,
                             block.chroma_sat,
                             block.chroma_offset,
                             {},
                             {},
                             {}};
    read(tables.gce_curve, params.gce_curve.data());
    read(tables.gce_gain, params.gce_gain.data());
    read(tables.reciprocal, params.reciprocal.data());
    const owned_frame input = planar_at(block.input_addr, block.frame);
    write(block.output_addr, block.frame, [&](const qz_frame& result) {
      return run_sce_ref(params, planes_of(*input), planes_of(result));
    });
  }

 private:
  qz_frame nv12_at(uint32_t address, fw_geometry geometry) const {
    const auto [width, height, stride] = geometry;
    // Luma and half as many rows of chroma: a stride of 64 and a height of 32 take 64 * 48 = 3072
    // bytes.
    const int size = stride * (height + height / 2);
    return {unit.resolve(address, size), size, width, height, qz_frame_format_nv12, stride, 0};
  }

  owned_frame planar_at(uint32_t address, fw_geometry geometry) const {
    // Converted into memory of its own, so later scribbles and stores in the unit's memory do not
    // reach it.
    return qz_convert_frame(nv12_at(address, geometry), qz_frame_format_yuv420);
  }

  // Has make(frame), which returns 0, fill a planar frame, and stores that.
  template <class Make>
  void write(uint32_t address, fw_geometry geometry, Make make) const {
    // Starts from what is at the address, so planes that make() leaves alone keep their content.
    const owned_frame result = planar_at(address, geometry);
    const qz_frame stored = nv12_at(address, geometry);
    EXPECT_EQ(int(make(*result)), 0);
    convert_nv12_to_yuv420(result.get(), &stored);
  }

  static void scribble(const qz_frame& frame) { std::memset(frame.data, 0x5a, frame.size); }

  // Each cell comes from between the sources of its four nodes. In the margins the edges go on.
  void warp(const warping_params& block, int i, plane<uint8_t> source, plane<uint8_t> warped,
            int subsampling) const {
    const bool is_fine = is_extension || unit.api.isp_model == 7731 || unit.api.isp_model == 77;
    // Table units in one pixel of this plane. In the coarse case an entry of 32 is 2 pixels in
    // luma, at 16 to a pixel, and 1 in chroma, at 32.
    const double pixel = (is_fine ? 1024 : 16) * subsampling;
    const owned_plane<uint8_t> padded(block.output.width / subsampling,
                                      block.output.height / subsampling);
    // The table's coordinates count from the corner of the padded plane, so source pixel (0, 0)
    // lies at (margin_x, margin_y), halved for chroma.
    copy_window(source, {-block.margin_x / subsampling, -block.margin_y / subsampling}, padded);

    // Luma cells of 64 x 32 and chroma cells of 32 x 16 cover the same area, so the planes share
    // their nodes.
    const tile_grid cells = {warped.size(), {64 / subsampling, 32 / subsampling}};
    for (int index = 0; index < cells.count(); index++) {
      const ruk_rect cell = cells[index];
      // Built from the full tile size, not that of the cell, so that the corners fall on nodes
      // even where the frame cuts a cell short.
      const tile_corners to =
          qz_lx_tile_quad({cell.x, cell.y, cells.tile.width, cells.tile.height});
      tile_corners from = to;
      for (auto& [column, row] : from.at) {
        // Rows of nodes are 128 apart: a luma corner at (128, 32) has node 128 * 1 + 2 = 130, at
        // byte 520 of the table. It is worked out before column and row are replaced.
        const int node = 128 * int(row / cells.tile.height) + int(column / cells.tile.width);
        const auto entry = [&](uint32_t table) {
          return *static_cast<int32_t*>(unit.resolve(table + 4 * node, 4)) / pixel;
        };
        column = entry(block.x_coords_addr[i]);
        row = entry(block.y_coords_addr[i]);
      }
      EXPECT_EQ(ruk_warp_perspective_quad_8u_c1(
                    padded.data, padded.size(), padded.step, {0, 0, padded.width, padded.height},
                    from.at, warped.data, warped.step, cell, to.at, ruk_interp_linear),
                rukStsNoErr);
    }
  }

  static void merge(const mfnr_fw_params& block, const std::vector<owned_frame>& frames,
                    const int (&by_difference)[3][256], ruk_rect part, const qz_frame& result) {
    // Mean luma of the part, rounded down. It lies within 0 to 255, so the difference of two means
    // is a valid index below.
    const auto mean = [&](int i) {
      const plane<uint8_t> luma = luma_of(*frames[i]).region(part);
      int sum = 0;
      for (int y = 0; y < luma.height; y++)
        sum = std::accumulate(luma[y], luma[y] + luma.width, sum);
      return sum / (luma.width * luma.height);
    };
    int weights[3] = {};
    for (int i = 0; i < block.count; i++) {
      weights[i] = by_difference[i][std::abs(mean(i) - mean(block.base_index))];
    }
    // Must not be 0 where the average is taken. The 8191 of frame 0 sees to that while its mean is
    // that of the base frame.
    const int all = weights[0] + weights[1] + weights[2];
    // True where frame 0's share of the weights, in 8192ths, is above the threshold, and then its
    // pixels are taken alone. Three equal weights give a share of 2730.67, so a threshold of 2730
    // keeps frame 0 and one of 2731 merges.
    const bool is_ghost = 8192 * weights[0] > block.deghost_threshold * all;
    // Half of the sum of weights is added to round: 100 and 103 with weights of 8191 each give
    // 1670964 / 16382 = 102, not 101.
    const auto merged = [&](int base, int second, int third) {
      return is_ghost
                 ? base
                 : (base * weights[0] + second * weights[1] + third * weights[2] + all / 2) / all;
    };
    for (int c = 0; c < 3; c++) {
      const auto of = [&](const qz_frame& frame) { return planes_of(frame).region(part)[c]; };
      // With two frames back() is frame 1 again, but the third weight is then 0 and keeps it from
      // counting twice.
      transform_plane(of(result), merged, of(*frames[0]), of(*frames[1]), of(*frames.back()));
    }
  }

  const fake_unit& unit;
  const bool is_extension;
};

template <class Params>
bool run_if(const char* family, const fake_unit& unit, const std::string& name,
            fake_arguments given) {
  if (!name.starts_with(family)) return false;
  using tables = typename Params::tables;
  EXPECT_EQ(given.params_size, sizeof(Params));
  // An empty struct still has a size of 1, but a program without tables is given 0 bytes.
  EXPECT_EQ(given.tables_size, std::is_empty_v<tables> ? 0 : sizeof(tables));
  programs(unit, name.find("_em_") != name.npos)
      .run(*static_cast<Params*>(given.params),
           given.tables ? *static_cast<tables*>(given.tables) : tables());
  return true;
}

}  // namespace

void run_fake_firmware(const fake_unit& unit, const std::string& name, fake_arguments arguments) {
  // Stops at the first family that fits. A name that fits none fails the test.
  EXPECT_TRUE(run_if<multires_params>("multires", unit, name, arguments) ||
              run_if<warping_params>("warping", unit, name, arguments) ||
              run_if<deghost_fw_params>("deghosting", unit, name, arguments) ||
              run_if<lumaproc_params>("lumaproc", unit, name, arguments) ||
              run_if<chromaproc_params>("chromaproc", unit, name, arguments) ||
              run_if<mfnr_fw_params>("mfnr", unit, name, arguments) ||
              run_if<sce_fw_params>("sce", unit, name, arguments));
}
