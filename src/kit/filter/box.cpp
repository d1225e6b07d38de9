// The box filter's walk over an image: its borders, the blocks it is filtered in, the work buffer.
#include "kit/filter/box.h"

#include <cstring>
#include <type_traits>

#include "kit/core/checks.h"
#include "kit/core/level.h"
#include "kit/core/rows.h"
#include "kit/filter/box_sums.h"

namespace LEVEL {
namespace {

constexpr int border_kind_bits = 0xF;
constexpr int all_in_memory = ruk_border_in_mem_all_sides;

// The source, continued on every side by its border.
template <class T>
struct bordered_image {
  rows<const T> image;
  ruk_size size;
  int border;
  T value;

  // `length` pixels from (x, y) on: where they lie or, if some must be made up, in `spare`.
  [[gnu::noinline]] const element<T>* row(ptrdiff_t x, ptrdiff_t y, ptrdiff_t length,
                                          element<T>* spare) const {
    const bool constant = (border & border_kind_bits) == ruk_border_const;
    const bool above = y < 0 && !(border & ruk_border_in_mem_top);
    const bool below = y >= size.height && !(border & ruk_border_in_mem_bottom);
    if (constant && (above || below)) {
      fill_row<T>(length, spare, value);
      return spare;
    }
    const element<T>* const from = image[above ? 0 : below ? size.height - 1 : y];
    const ptrdiff_t end = x + length;
    const ptrdiff_t left = border & ruk_border_in_mem_left ? 0 : max<ptrdiff_t>(-x, 0);
    const ptrdiff_t right =
        border & ruk_border_in_mem_right ? 0 : max<ptrdiff_t>(end - size.width, 0);
    if (left == 0 && right == 0) return from + x;
    fill_row<T>(left, spare, constant ? value : from[0]);
    copy_row<T>(length - left - right, spare + left, from + x + left);
    fill_row<T>(right, spare + length - right, constant ? value : from[size.width - 1]);
    return spare;
  }
};

// One call of the filter. The first two areas of its buffer hold rows of column sums. The third
// holds the ring, a copy of the source rows under the mask that lets the result overwrite them, and
// behind the ring the spare pixels: one row with its border, or the saved source.
template <class T>
class box_filter {
 public:
  // Sums that round are added in an order that depends on an address: that of the buffer with
  // `sums_in_front`, else that of its area for column sums.
  box_filter(bordered_image<T> source, rows<T> dst, ruk_size mask, uint8_t* buffer,
             bool sums_in_front)
      : source(source), dst(dst), mask(mask), buffer(buffer) {
    ruk_box_buffer_plan areas;
    ruk_filter_box_border_buffer_plan(source.size, mask, ruk_32f, 1, &areas);
    sum_bytes = areas.edgeStripBytes + areas.columnSumBytes;
    ring = reinterpret_cast<element<T>*>(buffer + sum_bytes);
    spare = ring + columns_under(source.size.width) * mask.height;
    head = window_head(sums_in_front ? buffer : buffer + areas.edgeStripBytes);
  }

  // Goes on with a copy of the source and its border, so that pixels may be written in any order.
  void save_source() {
    const ptrdiff_t width = columns_under(source.size.width);
    const rows<T> copy(spare, width * sizeof(T));
    for (ptrdiff_t y = 0; y < ptrdiff_t(source.size.height) + mask.height - 1; y++) {
      copy_row<T>(width, copy[y], source.row(-anchor.x, y - anchor.y, width, copy[y]));
    }
    source.image = rows<const T>(copy[anchor.y] + anchor.x, copy.step);
    source.border = all_in_memory;
  }

  // Filters a block of the region, with sums that start afresh.
  [[gnu::noinline]] void run(ruk_rect block, rounding rule) const {
    if (block.width == 0 || block.height == 0) return;
    if (sums_are_exact<T>(mask)) {
      run_with<int32_t>(block, rule);
    } else {
      run_with<float>(block, rule);
    }
  }

 private:
  ptrdiff_t columns_under(int pixels) const { return ptrdiff_t(pixels) + mask.width - 1; }

  template <class Sum>
  void run_with(ruk_rect block, rounding rule) const {
    // A row of sums ends with a zero, onto which the window slides after the last pixel.
    const ptrdiff_t width = columns_under(block.width);
    const rows sums(reinterpret_cast<Sum*>(buffer), (width + 1) * sizeof(Sum));
    const int batch = int(min<ptrdiff_t>(rows_abreast<Sum>, sum_bytes / sums.step));
    std::memset(sums[0], 0, batch * sums.step);
    std::memset(ring, 0, width * mask.height * sizeof(T));

    // The mask starts above the block, where it covers only the zeros of the ring.
    const element<Sum>* above = sums[0];
    int oldest = 0;
    int ready = 0;
    for (int y = 1 - mask.height; y < block.height; y++) {
      const ptrdiff_t bottom = ptrdiff_t(block.y) + y + mask.height / 2;
      const element<T>* const entering = source.row(block.x - anchor.x, bottom, width, spare);
      descend<Sum, T>(width, sums[ready], above, entering, ring + oldest * width);
      above = sums[ready];
      if (++oldest == mask.height) oldest = 0;
      if (y >= 0) ready++;
      if (ready == batch || y == block.height - 1) {
        write({block.x, block.y + y + 1 - ready, block.width, ready}, sums, rule);
        ready = 0;
      }
    }
  }

  // Writes a few rows, each from its own column sums.
  template <class Sum>
  void write(ruk_rect part, rows<Sum> sums, rounding rule) const {
    alignas(32) window_row windows[rows_abreast<Sum>];
    for (int y = 0; y < part.height; y++) {
      windows[y][0] = first_window<Sum>(sums[y], mask.width, head);
    }
    for (ptrdiff_t x = 0; x < part.width; x += row_piece) {
      const ptrdiff_t length = min(part.width - x, row_piece);
      if constexpr (std::is_integral_v<Sum>) {
        slide_exactly(length, windows[0], sums[0] + x, mask.width);
      } else {
        slide_abreast(length, windows, {sums[0] + x, sums.step}, part.height, mask.width);
      }
      for (int y = 0; y < part.height; y++) {
        store_means<T>(length, dst[part.y + y] + part.x + x, windows[y], scale, rule);
        windows[y][0] = windows[y][length];
      }
    }
  }

  bordered_image<T> source;
  const rows<T> dst;
  const ruk_size mask;
  const ruk_point anchor = {(mask.width - 1) / 2, (mask.height - 1) / 2};
  const float scale = 1.0f / float(int64_t(mask.width) * mask.height);
  uint8_t* const buffer;
  ptrdiff_t sum_bytes;
  element<T>* ring;
  element<T>* spare;
  ptrdiff_t head;
};

// The pixels whose masks leave the region on one side.
struct edge {
  ruk_border_type side;
  ruk_rect block;
};

// The interior, whose masks lie inside the region, and the edges around it. A corner belongs to the
// top or bottom edge unless that side is in memory.
struct box_blocks {
  ruk_rect interior;
  edge edges[4];
};

box_blocks divide(ruk_size roi, ruk_size mask, int border) {
  const int left = (mask.width - 1) / 2;
  const int top = (mask.height - 1) / 2;
  const int right = mask.width / 2;
  const int bottom = mask.height / 2;
  const ruk_rect interior = {left, top, roi.width - left - right, roi.height - top - bottom};
  const auto across = [&](ruk_border_type side, int y, int height) {
    return border & side ? edge{side, {left, y, interior.width, height}}
                         : edge{side, {0, y, roi.width, height}};
  };
  const int first = border & ruk_border_in_mem_top ? 0 : top;
  const int height = roi.height - first - (border & ruk_border_in_mem_bottom ? 0 : bottom);
  return {interior,
          {across(ruk_border_in_mem_top, 0, top),
           across(ruk_border_in_mem_bottom, roi.height - bottom, bottom),
           {ruk_border_in_mem_left, {0, first, left, height}},
           {ruk_border_in_mem_right, {roi.width - right, first, right, height}}}};
}

// The rounding of this level. It does not hold in place for a whole region in memory or for a large
// interior: these are rounded half away at every level.
template <class T>
rounding usual_rounding(ruk_size mask) {
  if (std::is_same_v<T, int16_t> && fuses) return rounding::half_away_last_fused;
  const int side = mask.width;
  const bool small_square = mask.height == side && (side == 3 || side == 5 || side == 7);
  return has_thread_mode<T> && !small_square ? rounding::thread_mode : rounding::half_away;
}

template <class T>
ruk_status check(rows<const T> src, rows<T> dst, ruk_size roi, ruk_size mask, int border,
                 const T* value, const uint8_t* buffer) {
  if (!buffer) return rukStsNullPtrErr;
  if (ruk_status status = check_images<steps::positive_before_size>(roi, src, dst)) return status;
  if (mask.width <= 0 || mask.height <= 0) return rukStsMaskSizeErr;
  const bool constant = (border & border_kind_bits) == ruk_border_const;
  const bool made_up = (border & all_in_memory) != all_in_memory;
  const bool needs_value = constant && (made_up || std::is_same_v<T, uint16_t>);
  return needs_value && !value ? rukStsNullPtrErr : rukStsNoErr;
}

// What a call does: the blocks that it filters in turn, and how it reads the source for them.
struct box_plan {
  int border = 0;
  bool in_place = false;  // the source is then read with the step of the destination
  bool saves_source = false;
  int count = 0;
  struct {
    ruk_rect block;
    rounding rule;
  } passes[5] = {};
  ruk_status status = rukStsNoErr;  // after the passes

  box_plan& add(ruk_rect block, rounding rule) {
    passes[count++] = {block, rule};
    return *this;
  }
};

bool can_be_made_up(int border) {
  const int kind = border & border_kind_bits;
  return kind == ruk_border_const || kind == ruk_border_repl;
}

// The interior and then the edges, up to the first whose border is unknown.
box_plan plan_in_blocks(ruk_size roi, ruk_size mask, int border, bool in_place, rounding usual) {
  box_plan plan = {.border = border, .in_place = in_place, .saves_source = in_place};
  const auto [interior, edges] = divide(roi, mask, border);
  const bool large = interior.width > mask.width && interior.height > mask.height;
  plan.add(interior, in_place && large ? rounding::half_away : usual);
  for (const auto [side, block] : edges) {
    if (!can_be_made_up(border) && !(border & side)) {
      plan.status = rukStsBorderErr;
      break;
    }
    plan.add(block, usual);
  }
  return plan;
}

template <class T>
box_plan plan_box(rows<const T> src, rows<T> dst, ruk_size roi, ruk_size mask, int border) {
  const ruk_rect whole = {0, 0, roi.width, roi.height};
  const rounding usual = usual_rounding<T>(mask);
  const bool one_image = src.first == dst.first;
  const bool has_interior = mask.width < roi.width && mask.height < roi.height;

  if (border == ruk_border_in_mem || (border & all_in_memory) == all_in_memory ||
      ((border & border_kind_bits) == ruk_border_in_mem && has_interior)) {
    box_plan plan = {.border = all_in_memory, .in_place = one_image};
    return plan.add(whole, one_image ? rounding::half_away : usual);
  }
  if (!can_be_made_up(border)) {
    if (one_image || !has_interior) return {.status = rukStsBorderErr};
    return plan_in_blocks(roi, mask, border, false, usual);
  }
  if (!has_interior) {
    // As if from a copy: the source is read with its own step and rounded as out of place.
    box_plan plan = {.border = border, .saves_source = one_image && src.step != dst.step};
    return plan.add(whole, usual);
  }
  // One block will do, unless sums round or the interior has a rounding of its own.
  if (!sums_are_exact<T>(mask) || (one_image && usual == rounding::thread_mode)) {
    return plan_in_blocks(roi, mask, border, one_image, usual);
  }
  return box_plan{.border = border, .in_place = one_image}.add(whole, usual);
}

template <class T>
ruk_status filter_box(rows<const T> src, rows<T> dst, ruk_size roi, ruk_size mask, int border,
                      const T* value, uint8_t* buffer) {
  if (ruk_status status = check(src, dst, roi, mask, border, value, buffer)) return status;
  const box_plan plan = plan_box(src, dst, roi, mask, border);
  if (plan.count == 0) return plan.status;

  if (plan.in_place) src.step = dst.step;
  const bordered_image<T> source = {src, roi, plan.border, value ? *value : T(0)};
  box_filter<T> filter(source, dst, mask, buffer, std::is_same_v<T, uint8_t> && !plan.in_place);
  if (plan.saves_source) filter.save_source();
  for (int i = 0; i < plan.count; i++) filter.run(plan.passes[i].block, plan.passes[i].rule);
  return plan.status;
}

}  // namespace

ruk_status ruk_filter_box_border_8u_c1(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep,
                                       ruk_size roi, ruk_size maskSize, int borderType,
                                       const uint8_t* borderValue, uint8_t* buffer) {
  return filter_box(rows(src, srcStep), rows(dst, dstStep), roi, maskSize, borderType, borderValue,
                    buffer);
}
ruk_status ruk_filter_box_border_16u_c1(const uint16_t* src, int srcStep, uint16_t* dst,
                                        int dstStep, ruk_size roi, ruk_size maskSize,
                                        int borderType, const uint16_t* borderValue,
                                        uint8_t* buffer) {
  return filter_box(rows(src, srcStep), rows(dst, dstStep), roi, maskSize, borderType, borderValue,
                    buffer);
}
ruk_status ruk_filter_box_border_16s_c1(const int16_t* src, int srcStep, int16_t* dst, int dstStep,
                                        ruk_size roi, ruk_size maskSize, int borderType,
                                        const int16_t* borderValue, uint8_t* buffer) {
  return filter_box(rows(src, srcStep), rows(dst, dstStep), roi, maskSize, borderType, borderValue,
                    buffer);
}

}  // namespace LEVEL
