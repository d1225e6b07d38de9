// The box filter keeps one sum for each column under the mask and moves these down row by row; the
// window, the sum of the mask's columns, moves along each row. No step grows with the mask.
//
// Results are those of sums in single precision. While these cannot round, integers give the same
// in any order; beyond, every addition is made in its place.
#include "kit/filter/box.h"

#include "kit/core/lane_sum.h"
#include "kit/core/level.h"

namespace LEVEL {
namespace {

constexpr int border_kind_bits = 0xF;
constexpr int all_in_memory = ruk_border_in_mem_top | ruk_border_in_mem_bottom |
                              ruk_border_in_mem_left | ruk_border_in_mem_right;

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

// Moves the column sums down a row. `kept` holds the row that leaves and takes the one that enters.
// `after` may be `before`.
template <class Sum, class T>
void descend(ptrdiff_t length, element<Sum>* after, const element<Sum>* before,
             const element<T>* entering, element<T>* kept) {
#pragma GCC ivdep
  for (ptrdiff_t x = 0; x < length; x++) {
    const T value = entering[x];
    after[x] = before[x] + Sum(value - kept[x]);
    kept[x] = value;
  }
}

// The windows of a piece of a row, and after them the first of the next piece.
constexpr ptrdiff_t piece = 512;
using window_row = float[piece + 8];

// A vector of integer sums; the sums of its first one, two, three ... lanes; its last lane in all.
#ifdef __AVX2__
using sum_vector [[gnu::vector_size(32), gnu::aligned(1), gnu::may_alias]] = int32_t;

sum_vector prefix_sums(sum_vector terms) {
  terms += sum_vector(_mm256_slli_si256(__m256i(terms), 4));
  terms += sum_vector(_mm256_slli_si256(__m256i(terms), 8));
  const __m256i halves = _mm256_shuffle_epi32(__m256i(terms), 0xFF);
  return terms + sum_vector(_mm256_permute2x128_si256(halves, halves, 0x08));
}
sum_vector last_lane(sum_vector sums) { return __builtin_shuffle(sums, sum_vector{} + 7); }
#else
using sum_vector [[gnu::vector_size(16), gnu::aligned(1), gnu::may_alias]] = int32_t;

sum_vector prefix_sums(sum_vector terms) {
  terms += sum_vector(_mm_slli_si128(__m128i(terms), 4));
  return terms + sum_vector(_mm_slli_si128(__m128i(terms), 8));
}
sum_vector last_lane(sum_vector sums) { return __builtin_shuffle(sums, sum_vector{} + 3); }
#endif

// From the first window of a piece makes `length` more, a vector at a time.
void slide(window_row* windows, ptrdiff_t length, rows<const int32_t> columns, int,
           int mask_width) {
  using float_vector [[gnu::vector_size(sizeof(sum_vector)), gnu::aligned(1)]] = float;
  constexpr ptrdiff_t width = sizeof(sum_vector) / sizeof(int32_t);
  const element<int32_t>* const leaving = columns[0];
  const element<int32_t>* const entering = leaving + mask_width;
  float* const next = windows[0] + 1;
  sum_vector carried = sum_vector{} + int32_t(windows[0][0]);
  ptrdiff_t x = 0;
  for (; x + width <= length; x += width) {
    const sum_vector change = prefix_sums(*reinterpret_cast<const sum_vector*>(entering + x) -
                                          *reinterpret_cast<const sum_vector*>(leaving + x));
    *reinterpret_cast<float_vector*>(next + x) =
        __builtin_convertvector(carried + change, float_vector);
    carried += last_lane(change);
  }
  for (int32_t window = carried[0]; x < length; x++) {
    window += entering[x] - leaving[x];
    next[x] = float(window);
  }
}

// A window that rounds waits for the one before it, so several rows slide side by side.
constexpr int rows_abreast = 4;

void slide(window_row* windows, ptrdiff_t length, rows<const float> columns, int count,
           int mask_width) {
  float window[rows_abreast];
  for (int y = 0; y < rows_abreast; y++) {
    const int row = min(y, count - 1);  // idle places repeat the last row
    const element<float>* const sums = columns[row];
    window[y] = windows[row][0];
#pragma GCC ivdep
    for (ptrdiff_t x = 0; x < length; x++) windows[y][x + 1] = sums[x + mask_width] - sums[x];
  }
  for (ptrdiff_t x = 1; x <= length; x++) {
    for (int y = 0; y < rows_abreast; y++) windows[y][x] = window[y] += windows[y][x];
  }
}

// The order in which rounding sums make the first window of a row.
constexpr sum_order window_order = column == ruk_cpu_avx2  ? sum_order{8, 8, sum_tail::apart}
                                   : column == ruk_cpu_avx ? sum_order{8, 2, sum_tail::second_pass}
                                                           : sum_order{4, 8, sum_tail::second_pass};

template <class Sum>
float first_window(const element<Sum>* columns, int mask_width, ptrdiff_t head) {
  const auto term = [=](ptrdiff_t x) -> Sum { return columns[x]; };
  if constexpr (std::is_integral_v<Sum>) {
    return float(running_sum(0, term, 0, mask_width));
  } else {
    return lane_sum<window_order>(term, mask_width, head);
  }
}

// How the mean becomes a pixel.
enum class rounding {
  half_away,
  half_away_last_fused,  // but the last pixel of a row of odd width rounds only once
  thread_mode,           // by the thread's rounding mode: halves to even, as a rule
};

// Sums that round, or an upward rounding mode, can lift the mean out of the pixel's range.
template <class T>
T to_pixel(float mean) {
  return T(clamp<int32_t>(int32_t(mean), lowest<T>, highest<T>));
}

template <class T, bool fused = std::is_same_v<T, uint16_t>>
T mean_half_away(float window, float scale) {
  const float half = std::is_signed_v<T> ? __builtin_copysignf(0.5f, window) : 0.5f;
  return to_pixel<T>(fused ? multiply_add(scale, window, half) : scale * window + half);
}

template <class T>
[[gnu::noinline]] void store_means(ptrdiff_t length, element<T>* __restrict to,
                                   const float* windows, float scale, rounding rule) {
  if (std::is_same_v<T, uint8_t> && column >= ruk_cpu_sse41 && rule == rounding::thread_mode) {
    for (ptrdiff_t x = 0; x < length; x++) {
      to[x] = to_pixel<T>(__builtin_rintf(scale * windows[x]));
    }
    return;
  }
  for (ptrdiff_t x = 0; x < length; x++) to[x] = mean_half_away<T>(windows[x], scale);
  // Only the last piece of a row can be odd.
  if (rule == rounding::half_away_last_fused && length % 2 != 0) {
    to[length - 1] = mean_half_away<T, true>(windows[length - 1], scale);
  }
}

// Whether single precision holds every column sum, window and difference of any image.
template <class T>
bool sums_are_exact(ruk_size mask) {
  constexpr int64_t limit = int64_t(1) << std::numeric_limits<float>::digits;
  constexpr int largest = max<int>(highest<T>, -lowest<T>);
  constexpr int span = highest<T> - lowest<T>;
  return int64_t(mask.width) * mask.height <= limit / largest && mask.height <= limit / span;
}

// One call of the filter. The first two areas of its buffer hold rows of column sums. The third
// holds the ring, a copy of the source rows under the mask that lets the result overwrite them, and
// behind the ring the spare pixels.
template <class T>
class box_filter {
 public:
  box_filter(bordered_image<T> source, rows<T> dst, ruk_size mask, uint8_t* buffer,
             bool sums_in_front)
      : source(source), dst(dst), mask(mask), buffer(buffer) {
    ruk_box_buffer_plan plan;
    ruk_filter_box_border_buffer_plan(source.size, mask, ruk_32f, 1, &plan);
    sum_bytes = plan.edgeStripBytes + plan.columnSumBytes;
    ring = reinterpret_cast<element<T>*>(buffer + sum_bytes);
    spare = ring + reached(source.size.width) * mask.height;
    head = head_length(sums_in_front ? buffer : buffer + plan.edgeStripBytes,
                       window_order.width * sizeof(float));
  }

  // Goes on with a copy of the source and its border, so that pixels may be written in any order.
  void save_source() {
    const ptrdiff_t width = reached(source.size.width);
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
      run<int32_t, 1>(block, rule);
    } else {
      run<float, rows_abreast>(block, rule);
    }
  }

 private:
  // The columns under the masks of `width` pixels.
  ptrdiff_t reached(int width) const { return ptrdiff_t(width) + mask.width - 1; }

  template <class Sum, int Abreast>
  void run(ruk_rect block, rounding rule) const {
    // A row of sums ends with a zero, over which the window slides after the last pixel.
    const ptrdiff_t width = reached(block.width);
    const rows sums(reinterpret_cast<Sum*>(buffer), (width + 1) * sizeof(Sum));
    const int batch = int(min<ptrdiff_t>(Abreast, sum_bytes / sums.step));
    std::memset(sums[0], 0, batch * sums.step);
    std::memset(ring, 0, width * mask.height * sizeof(T));

    const element<Sum>* above = sums[0];
    int ready = 0;
    int oldest = 0;
    for (ptrdiff_t y = 1 - mask.height; y < block.height; y++) {
      const ptrdiff_t bottom = block.y + y + mask.height / 2;
      const element<T>* const entering = source.row(block.x - anchor.x, bottom, width, spare);
      descend<Sum, T>(width, sums[ready], above, entering, ring + oldest * width);
      above = sums[ready];
      if (++oldest == mask.height) oldest = 0;
      if (y >= 0) ready++;
      if (ready == batch || y == block.height - 1) {
        write<Sum, Abreast>({block.x, int(block.y + y + 1 - ready), block.width, ready}, sums,
                            rule);
        ready = 0;
      }
    }
  }

  // Writes a few rows, each from its own column sums.
  template <class Sum, int Abreast>
  void write(ruk_rect part, rows<Sum> sums, rounding rule) const {
    alignas(32) window_row windows[Abreast];
    for (int y = 0; y < part.height; y++) {
      windows[y][0] = first_window<Sum>(sums[y], mask.width, head);
    }
    for (ptrdiff_t x = 0; x < part.width; x += piece) {
      const ptrdiff_t length = min(part.width - x, piece);
      slide(windows, length, rows<const Sum>(sums[0] + x, sums.step), part.height, mask.width);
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
  ptrdiff_t head;  // of a first window, as if the sums lay in their own area of the plan
};

// The pixels whose masks leave the region on one side.
struct edge {
  ruk_border_type side;
  ruk_rect block;
};

// The interior, whose masks lie inside the region, and the edges around it. A corner belongs to the
// top or bottom edge unless that side is in memory.
struct division {
  ruk_rect interior;
  edge edges[4];
};

division divide(ruk_size roi, ruk_size mask, int border) {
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

// The rounding of all blocks but a large one that is filtered in place and needs no border made up.
template <class T>
rounding usual_rounding(ruk_size mask) {
  const bool fixed =
      mask.width == mask.height && (mask.width == 3 || mask.width == 5 || mask.width == 7);
  if (std::is_same_v<T, uint8_t> && column >= ruk_cpu_sse41 && !fixed) return rounding::thread_mode;
  if (std::is_same_v<T, int16_t> && column == ruk_cpu_avx2) return rounding::half_away_last_fused;
  return rounding::half_away;
}

template <class T>
ruk_status check(rows<const T> src, rows<T> dst, ruk_size roi, ruk_size mask, int border,
                 const T* value, const uint8_t* buffer) {
  if (!buffer) return rukStsNullPtrErr;
  if (ruk_status status = check_null_step_size(roi, src, dst)) return status;
  if (mask.width <= 0 || mask.height <= 0) return rukStsMaskSizeErr;
  const bool constant = (border & border_kind_bits) == ruk_border_const;
  const bool made_up = (border & all_in_memory) != all_in_memory;
  const bool needs_value = constant && (made_up || std::is_same_v<T, uint16_t>);
  return needs_value && !value ? rukStsNullPtrErr : rukStsNoErr;
}

template <class T>
ruk_status filter_box(rows<const T> src, rows<T> dst, ruk_size roi, ruk_size mask, int border,
                      const T* value, uint8_t* buffer) {
  if (ruk_status status = check(src, dst, roi, mask, border, value, buffer)) return status;
  const int kind = border & border_kind_bits;
  const bool has_interior = mask.width < roi.width && mask.height < roi.height;
  const bool in_memory = border == ruk_border_in_mem || (border & all_in_memory) == all_in_memory ||
                         (kind == ruk_border_in_mem && has_interior);
  const bool known = in_memory || kind == ruk_border_const || kind == ruk_border_repl;
  const bool same = src.first == dst.first;
  if (!known && (same || !has_interior)) return rukStsBorderErr;

  // A region too small for its mask counts as copied before it is filtered.
  const bool in_place = same && (has_interior || in_memory);
  if (in_place) src.step = dst.step;
  const bordered_image<T> source = {src, roi, in_memory ? all_in_memory : border,
                                    value ? *value : T(0)};
  box_filter<T> filter(source, dst, mask, buffer, std::is_same_v<T, uint8_t> && !in_place);
  const rounding usual = usual_rounding<T>(mask);

  // The blocks of a region show only in sums that round, in two roundings and in a refused border.
  const bool blocks_show =
      !sums_are_exact<T>(mask) || (in_place && usual == rounding::thread_mode) || !known;
  if (in_memory || !has_interior || !blocks_show) {
    if (same && src.step != dst.step) filter.save_source();
    filter.run({0, 0, roi.width, roi.height}, in_place && in_memory ? rounding::half_away : usual);
    return rukStsNoErr;
  }

  if (in_place) filter.save_source();
  const auto [interior, edges] = divide(roi, mask, border);
  const bool large = interior.width > mask.width && interior.height > mask.height;
  filter.run(interior, in_place && large ? rounding::half_away : usual);
  for (const auto [side, block] : edges) {
    if (!known && !(border & side)) return rukStsBorderErr;
    filter.run(block, usual);
  }
  return rukStsNoErr;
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
