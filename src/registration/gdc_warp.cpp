// One walk over blocks and pixels for both versions; then what each makes of a tetragon.
#include "registration/gdc_warp.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <optional>

#include "base/status.h"
#include "kit/core/move.h"
#include "registration/motion.h"

namespace {

// Fills a destination plane in blocks of 64 by 32 pixels, each with four nodes of a table as its
// corners in the source. each_block gathers the corners and ends the walk at the first block that
// fails; block::draw asks for one pixel after another and stores it. Both versions blend the
// corners into a source position, refuse it if its window leaves the source, and let gdc_sampler
// read it. Version 2 first holds the whole tetragon against the limits of the unit. A failed warp
// leaves the pixels drawn before it in the destination.
constexpr int block_width = 64;
constexpr int block_height = 32;
constexpr int blend_bits = 11;  // the weights of the corners add up to the pixels of a block

// One coordinate of the corners of a tetragon.
struct corners {
  int64_t top_left, top_right, bottom_left, bottom_right;

  // At column i and row j of the block, with blend_bits more in the fraction.
  int64_t blend(int i, int j) const {
    // The four weights add up to 2048: at i = 16, j = 0 the top left corner counts 48 * 32 = 1536
    // and the top right one 16 * 32 = 512. Column 64 and row 32 are the first of the next blocks.
    const int64_t top = (block_width - i) * top_left + i * top_right;
    const int64_t bottom = (block_width - i) * bottom_left + i * bottom_right;
    return (block_height - j) * top + j * bottom;
  }

  // The differences wrap in 32 bits, as the unit's do.
  corners from(int64_t origin) const {
    return {int32_t(top_left - origin), int32_t(top_right - origin), int32_t(bottom_left - origin),
            int32_t(bottom_right - origin)};
  }

  // What is said below of the left and right edges then holds for the top and bottom ones.
  corners transposed() const { return {top_left, bottom_left, top_right, bottom_right}; }

  // The larger change along the left and right edges.
  int64_t descent() const {
    return std::max(std::abs(bottom_left - top_left), std::abs(bottom_right - top_right));
  }
  bool edges_spread() const { return bottom_left < top_left && bottom_right > top_right; }
  // A left edge that does not move counts as closing in when the right one moves left, but not as
  // spreading when the right one moves right.
  bool edges_close_in() const { return bottom_left >= top_left && bottom_right < top_right; }
};

struct tetragon {
  corners x, y;

  // Where its left and top edges begin, rounded down to the units, which are powers of two.
  gdc_position origin(int unit_x, int unit_y) const {
    // The mask clears the low bits: with a unit of 16, 37 becomes 32. The right corners do not
    // count for x nor the bottom ones for y, so those may come out negative relative to this
    // origin.
    return {std::min(x.top_left, x.bottom_left) & -unit_x,
            std::min(y.top_left, y.top_right) & -unit_y};
  }
  tetragon from(gdc_position origin) const { return {x.from(origin.x), y.from(origin.y)}; }
};

// As the arguments of a log line.
#define CORNERS_OF(it)                                                              \
  int(it.y.top_left), int(it.x.top_left), int(it.y.top_right), int(it.x.top_right), \
      int(it.y.bottom_left), int(it.x.bottom_left), int(it.y.bottom_right), int(it.x.bottom_right)

constexpr char relative_heading[] =
    "Relative tetragon coordinates in the current block (bx, by)=(%d, %d):";
constexpr char relative_corners[] =
    "P0.y = %d, P0.x = %d, P1.y = %d, P1.x, = %d P2.y = %d, P2.x = %d, P3.y = %d, P3.x = %d";

struct block {
  int column, row;  // among the blocks
  tetragon source;

  // Stores pixel(i, j) where the block lies inside `dst`, until one is missing.
  template <class Pixel>
  bool draw(plane<uint8_t> dst, const Pixel& pixel) const {
    const int left = column * block_width;
    const int top = row * block_height;
    // Blocks may reach past the right and bottom of the destination: at a width of 100, the second
    // block draws 36 columns. Pixels stored before a missing one stay.
    for (int j = 0; j < std::min(block_height, dst.height - top); j++) {
      for (int i = 0; i < std::min(block_width, dst.width - left); i++) {
        const std::optional<uint8_t> value = pixel(i, j);
        if (!value) return false;
        dst[top + j][left + i] = *value;
      }
    }
    return true;
  }
};

// 0, or 1 as soon as warp(block) is false.
template <class Warp>
int each_block(const qz_lx_warp_descr& nodes, int shift, const Warp& warp) {
  for (int row = 0; row < (int(nodes.table_height) - 1) >> shift; row++) {
    for (int column = 0; column < (int(nodes.table_width) - 1) >> shift; column++) {
      const auto corners_in = [&](const int32_t* table) {
        const auto node = [&](int right, int down) {
          // Shifting the whole index skips table rows as well as columns: with shift 1 and 40
          // entries per row, row 1, column 2 reads entry 84, which is row 2, column 4 of the
          // table.
          const int index = ((row + down) * nodes.row_entries + column + right) << shift;
          // Read as unsigned, a negative entry becomes a very large coordinate, so no corner
          // handed to warp is negative.
          return uint32_t(table[index]) >> shift;
        };
        return corners{node(0, 0), node(1, 0), node(0, 1), node(1, 1)};
      };
      if (!warp(block{column, row, {corners_in(nodes.x_coords), corners_in(nodes.y_coords)}})) {
        return 1;
      }
    }
  }
  return 0;
}

// What first lies outside the source when the window of a sample is read row by row.
enum class overrun { none, row, column };

// The order follows the reading: the start row, then the columns, then the rows below. For
// bilinear in a source of 100 by 50, column 99 of row 49 gives column, but column 98 gives row.
// Warps sample only on none, so the sampler's clamping at the edges does not act here.
overrun overrun_of(plane<const uint8_t> src, gdc_position at, const gdc_sampler& sampler) {
  const int64_t column = at.x >> sampler.precision.fraction_bits;
  const int64_t row = at.y >> sampler.precision.fraction_bits;
  if (row >= src.height) return overrun::row;
  if (column + sampler.taps() > src.width) return overrun::column;
  return row + sampler.taps() > src.height ? overrun::row : overrun::none;
}

#define CHECK_PIXEL(line, condition, message) \
  LX_CHECK_AT(line, condition, std::nullopt, QZ_LX_WARP_ENGINE_REF, message)

// Version 1 ---------------------------------------------------------------------------------------

constexpr int v1_node_bits = 4;

std::optional<uint8_t> get_pixel_gdc_v1(plane<const uint8_t> src, gdc_position at) {
  // Positions have 4 fraction bits, and the bilinear weights use all of them. Bilinear reads
  // neither weight bits nor a table, hence 0 and null.
  constexpr gdc_sampler sampler = {{v1_node_bits, 0}, qz_lx_scale_interp_bilinear, nullptr};
  const overrun outside = overrun_of(src, at, sampler);
  CHECK_PIXEL(1383, outside != overrun::row, "Index y of input pixel is out of range!");
  CHECK_PIXEL(1389, outside != overrun::column, "Index x of input pixel is out of range!");
  return sampler(src, at);
}

// Version 2 ---------------------------------------------------------------------------------------

constexpr int v2_pixel = gdc_v2.fractions();
constexpr int woi_samples = 2048;
constexpr log_source check = QZ_LX_WARP_ENGINE_REF.as("check_tetragon_coords_gdc_v2");

#define CHECK_TETRAGON(line, condition, message) LX_CHECK_AT(line, condition, false, check, message)

// The limits of the unit, for a tetragon that is relative to the origin of its window.
class tetragon_check {
 public:
  tetragon_check(const tetragon& relative, const gdc_v2_config& config, int taps)
      : x(relative.x),
        y(relative.y),
        config(config),
        taps(taps),
        held_taps(config.performance_point != 0 ? 4 : taps) {}

  bool passes() const { return steps_fit() && (config.woi_vectors ? vectors_fit() : lines_fit()); }

 private:
  bool pairs_columns() const {
    return config.performance_point == 1 || config.performance_point == 3;
  }
  bool pairs_rows() const { return config.performance_point == 2 || config.performance_point == 3; }

  // Pixels that are drawn at once must have their sources close together.
  bool steps_fit() const {
    const int step_x = x.descent() / block_height;
    const int step_y = y.descent() / block_height;
    const int delta_x = x.transposed().descent() / block_width;
    const int delta_y = y.transposed().descent() / block_width;
    LX_LOG_AT(1746, DEBUG, check, "max_stepx=%d max_stepy=%d max_deltax=%d max_deltay=%d", step_x,
              step_y, delta_x, delta_y);
    // Pairs of rows add the change per row, pairs of columns the change per column; at point 0 the
    // distance is 0. At point 3, a step_x of 1024 and a delta_x of 1500 make 2524, which nearest
    // allows (up to 3072) but bilinear does not (up to 2048).
    const int apart = std::max(pairs_rows() * step_x + pairs_columns() * delta_x,
                               pairs_rows() * step_y + pairs_columns() * delta_y);
    CHECK_TETRAGON(1776, allows(apart), "Coordinates not allowed with selected performance point!");
    return true;
  }

  bool allows(int distance) const {
    switch (config.interpolation) {
      case qz_lx_scale_interp_nearest:
        return distance <= 3 * v2_pixel;
      case qz_lx_scale_interp_lookup:
        return distance <= 3 * v2_pixel && config.performance_point != 3;
      case qz_lx_scale_interp_bilinear:
        return distance <= 2 * v2_pixel;
      // Bicubic has no limit here. An unknown interpolation passes too, and is refused at its
      // first pixel at the latest.
      default:
        return true;
    }
  }

  bool lines_fit() const {
    // The width is rounded up to a multiple of 64, then to a power of two to share out the 2048
    // samples: pixel 130 with 2 taps gives 192, then 256, so 8 lines. A width of 0 or less gives
    // 2048 lines and one above 2048 gives none; the next check refuses both.
    const int woi_width = (farthest(x) + taps + 63) & -64;
    const int woi_height = woi_samples / power_of_two_from(woi_width);
    LX_LOG_AT(1793, DEBUG, check, "woix = %d , woiy = %d", woi_width, woi_height);
    CHECK_TETRAGON(1796, woi_height >= 1 && woi_height <= 32, "WOI not configured properly!");
    if (pairs_rows()) {
      CHECK_TETRAGON(1820, !x.edges_spread(),
                     "X1: Tetragon shape not allowed with selected performance point!");
      CHECK_TETRAGON(1811, !x.edges_close_in(),
                     "X0: Tetragon shape not allowed with selected performance point!");
    }
    CHECK_TETRAGON(1842, most_needed(y, block_height, pairs_rows()) <= woi_height,
                   "Not enough lines in WOI to process current tetragon input line!");
    return true;
  }

  bool vectors_fit() const {
    // Here the height comes first, from the lowest pixel reached, and the width follows: pixel 13
    // with 2 taps needs 15 lines, so 16 lines of 128 samples.
    const int woi_height = power_of_two_from(farthest(y.transposed()) + taps);
    CHECK_TETRAGON(1857, woi_height <= 32, "WOI not configured properly!");
    const int woi_width = woi_samples / woi_height;
    // At 32 lines the window is just 64 samples wide, so the right edge must lie inside it, taps
    // included.
    CHECK_TETRAGON(1865, woi_height < 32 || farthest(x) + held_taps <= woi_width,
                   "WOI configured to 64x32, not enough space for sliding to the right!");
    if (pairs_columns()) {
      CHECK_TETRAGON(1889, !y.transposed().edges_spread(),
                     "Y1: Tetragon shape not allowed with selected performance point!");
      CHECK_TETRAGON(1880, !y.transposed().edges_close_in(),
                     "Y0: Tetragon shape not allowed with selected performance point!");
    }
    const int needed = most_needed(x.transposed(), block_width, pairs_columns());
    constexpr char too_few[] =
        "Not enough vectors in WOI to process current tetragon input column!";
    // Below 32 lines, 64 samples of the width stay free: 16 lines leave 64 of 128, and 8 lines
    // leave 192 of 256. At 32 lines all 64 may be used.
    CHECK_TETRAGON(1911, woi_height == 32 || needed <= woi_width - 64, too_few);
    CHECK_TETRAGON(1916, needed <= woi_width, too_few);
    return true;
  }

  // The last whole pixel that the right edge reaches.
  static int farthest(const corners& c) {
    return std::max(c.top_right, c.bottom_right) >> gdc_v2.fraction_bits;
  }

  // The lower bound of 1 keeps a negative count from becoming a huge unsigned one that bit_ceil
  // cannot round up.
  static int power_of_two_from(int least) { return std::bit_ceil(unsigned(std::max(least, 1))); }

  // The most source lines that one of the block's `rows` crosses, with the taps around them. A
  // right end that only touches its line does not need it.
  int most_needed(const corners& c, int rows, bool in_pairs) const {
    int64_t most = 0;
    for (int row = 0; row < rows; row += in_pairs ? 2 : 1) {
      const int64_t left = (c.top_left * (rows - row) + c.bottom_left * row) / rows;
      const int64_t right = (c.top_right * (rows - row) + c.bottom_right * row) / rows;
      // From 512 to 3072, that is 0.5 to 3.0, a row crosses 3 lines, but its right end only
      // touches the last, so 2 count. A row that runs upwards counts by its absolute value,
      // without this deduction.
      const int64_t crossed = right / v2_pixel - left / v2_pixel;
      most = std::max(most, std::abs(crossed) - (crossed > 0 && right % v2_pixel == 0));
    }
    return most + held_taps;
  }

  const corners x, y;
  const gdc_v2_config& config;
  const int taps;
  const int held_taps;  // a unit that draws in pairs keeps room for the widest window
};

std::optional<uint8_t> get_pixel_gdc_v2(plane<const uint8_t> src, gdc_position at,
                                        const gdc_sampler& sampler) {
  constexpr char beyond[] = "Index of input pixel is out of range!";
  constexpr char beyond_rows[] = "Index y of input pixel is out of range!";
  constexpr char beyond_columns[] = "Index x of input pixel for is out of range!";
  const overrun outside = overrun_of(src, at, sampler);
  switch (sampler.interpolation) {
    case qz_lx_scale_interp_nearest:
      CHECK_PIXEL(1973, outside == overrun::none, beyond);
      break;
    case qz_lx_scale_interp_lookup:
      CHECK_PIXEL(1982, outside == overrun::none, beyond);
      break;
    case qz_lx_scale_interp_bilinear:
      CHECK_PIXEL(1992, outside != overrun::row, beyond_rows);
      CHECK_PIXEL(1998, outside != overrun::column, beyond_columns);
      break;
    case qz_lx_scale_interp_bicubic:
      CHECK_PIXEL(2020, outside != overrun::row, beyond_rows);
      CHECK_PIXEL(2026, outside != overrun::column, beyond_columns);
      break;
    default:
      LX_LOG_AT(2053, ERROR, QZ_LX_WARP_ENGINE_REF, "Invalid invalid interpolation type!");
      return {};
  }
  return sampler(src, at);
}

}  // namespace

ruk_status qz_frame_yuv420_copy_with_border(const qz_frame& src, owned_frame& out,
                                            gdc_border_mode border_mode) {
  // Cleared first and set only after the planes are copied, so a failure leaves no frame in `out`;
  // the padded one goes with its owner.
  out = nullptr;
  const warp_margins margins = qz_lx_warp_margins(src.width, src.height);
  owned_frame padded(qz_alloc_frame(margins.padded.width, margins.padded.height, src.format));
  if (!padded) return rukStsMemAllocErr;
  const bool replicates = border_mode == gdc_border_replicated;
  if (!replicates && border_mode != gdc_border_zero) return rukStsBadArgErr;

  shared_status status;
  for (int channel = 0; channel < 3; channel++) {
    const plane<uint8_t> from = planes_of(src)[channel];
    const plane<uint8_t> to = planes_of(*padded)[channel];
    const int halvings = channel > 0;
    // One call fits both border functions: `value` is empty for the replicated border and holds
    // the 0 to fill with for the other, in chroma as in luma.
    const auto copy = [&](const auto& with_border, auto... value) {
      return with_border(from.data, from.step, from.size(), to.data, to.step, to.size(),
                         margins.margin.y >> halvings, margins.margin.x >> halvings, value...);
    };
    status.report(replicates ? copy(ruk_copy_replicate_border_8u_c1)
                             : copy(ruk_copy_const_border_8u_c1, 0));
  }
  // A plane that fails does not stop the others; the status is looked at after all three.
  const bool copied = status.get() == rukStsNoErr;
  LX_CHECK_AT(2522, copied || !replicates, status.get(), QZ_LX_WARP_ENGINE_REF,
              "Copy of planes failed.");
  LX_CHECK_AT(2534, copied, status.get(), QZ_LX_WARP_ENGINE_REF, "Copy of planes failed.");
  out = std::move(padded);
  return rukStsNoErr;
}

int warp_block_gdc_v1(plane<const uint8_t> src, plane<uint8_t> dst, const qz_lx_warp_descr& nodes,
                      int shift) {
  const log_source caller = QZ_LX_WARP_ENGINE_REF.as(__func__);
  return each_block(nodes, shift, [&](const block& it) {
    const gdc_position origin = it.source.origin(1 << v1_node_bits, 1 << v1_node_bits);
    const tetragon relative = it.source.from(origin);
    LX_LOG_AT(1440, DEBUG, caller, relative_heading, it.column, it.row);
    LX_LOG_AT(1442, DEBUG, caller, relative_corners, CORNERS_OF(relative));
    // The unit has no sign: what lies before the origin wraps to far beyond the source.
    return it.draw(dst, [&](int i, int j) {
      // Of the low 32 bits of a blend, 21 remain for the offset. One unit before the origin is
      // -2048, which turns into 2097151, or 131071 whole pixels after it, and get_pixel_gdc_v1
      // then finds it outside the source.
      return get_pixel_gdc_v1(src, {origin.x + (uint32_t(relative.x.blend(i, j)) >> blend_bits),
                                    origin.y + (uint32_t(relative.y.blend(i, j)) >> blend_bits)});
    });
  });
}

// Gives 1 at the first block that breaks a limit of the unit or has a pixel whose window leaves
// the source. The relative tetragon serves only the check and the log.
int warp_plane_gdc_v2(plane<const uint8_t> src, plane<uint8_t> dst, const qz_lx_warp_descr& nodes,
                      int shift, const gdc_v2_config& config) {
  const log_source caller = QZ_LX_WARP_ENGINE_REF.as(__func__);
  const gdc_sampler sampler = {gdc_v2, config.interpolation, config.table};
  return each_block(nodes, shift, [&](const block& it) {
    const tetragon& source = it.source;
    const tetragon relative = source.from(source.origin(32 * v2_pixel, v2_pixel));
    if (!tetragon_check(relative, config, sampler.taps()).passes()) return false;
    LX_LOG_AT(2155, DEBUG, caller, relative_heading, it.column, it.row);
    LX_LOG_AT(2157, DEBUG, caller, relative_corners, CORNERS_OF(relative));
    LX_LOG_AT(2159, DEBUG, caller,
              "Tetragon coordinates of the current block (bx, by)=(%d, %d):", it.column, it.row);
    LX_LOG_AT(
        2160, DEBUG, caller,
        "P0.y, P0.x, P1.y, P1.x, P2.y, P2.x, P3.y, P3.x  = %d , %d, %d , %d, %d , %d, %d , %d",
        CORNERS_OF(source));
    return it.draw(dst, [&](int i, int j) {
      // Blended from the full corners, not the wrapped relative ones: below 2^32 each, they stay
      // below 2^43 with their weights. As no corner is negative, the position is not either, which
      // the sampler relies on.
      const gdc_position at = {source.x.blend(i, j) >> blend_bits,
                               source.y.blend(i, j) >> blend_bits};
      return get_pixel_gdc_v2(src, at, sampler);
    });
  });
}
