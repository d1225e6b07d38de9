// The tables of the row kernels: for each slot, the warp of its form.
#include "kit/warp/kernel_table.h"

#include <tuple>
#include <utility>

#include "kit/warp/kernels.h"

namespace LEVEL {
namespace {

// Turns a slot number into a warp at compile time. The slot functions gather their arguments in a
// kernel_call, run_slot decodes the number into type, layout and interpolation and picks how
// pixels are read, and run_kernel builds source and destination for affine_kernel or
// perspective_kernel. The tables list the slot functions in the order of their numbers, so the
// order of these interpolations must stay that of the slots.
constexpr ruk_interpolation interpolations[] = {ruk_interp_nearest, ruk_interp_linear,
                                                ruk_interp_cubic, ruk_interp_catmull_rom};

// Stands for a slot that only the tables of 8u_c1 have.
constexpr int linear_half_up = -1;

// Whether interleaved channels are blended together. Where a sum may be in double, they are not.
template <class T>
constexpr bool packs_channels(ruk_interpolation interpolation) {
  // Catmull-Rom has to stay out: beyond the baseline its branches exist for channel_rows alone, so
  // packed pixels would match none and stay unwritten.
  return !is_baseline && !std::is_same_v<T, double> && interpolation != ruk_interp_catmull_rom;
}

// What all kernels are given.
struct kernel_call {
  const void* src;
  int src_step;
  void* dst;
  int dst_step;
  span ys;
  const span* spans;
  const double (*coeffs)[3];
  ruk_point last;  // of the source
  // Only clipped_slot fills this in.
  clip_rule clip = {};
};

// Not inlined into every slot.
template <bool IsAffine, class T, template <class> class Rows>
[[gnu::noinline]] void run_kernel(ruk_interpolation interpolation, layout pixels,
                                  const kernel_call& call) {
  const source<T, Rows> src = {{call.src, call.src_step}, pixels, call.last, call.clip};
  const destination<T, Rows> dst = {{call.dst, call.dst_step}, call.ys, call.spans};
  if constexpr (IsAffine) {
    // Affine callers pass two rows of coefficients; the third stays (0, 0, 1).
    affine_kernel(interpolation, src, dst, transform_of(call.coeffs, 2));
  } else {
    perspective_kernel(interpolation, src, dst, transform_of(call.coeffs, 3));
  }
}

// Runs the kernel of a slot in a table that has `Count` interpolations.
template <bool IsAffine, int Slot, int Count>
void run_slot(const kernel_call& call) {
  // `Count` must be that of the table. Slot 40 of 4 is 40 / 4 = 10, so type 1, layout 4, nearest;
  // of 3 it is 13, so type 2, layout 1, linear. The slot -1 divides to type 0 and layout 0.
  constexpr int type = Slot / Count / 6;
  constexpr ruk_interpolation interpolation =
      Slot == linear_half_up ? ruk_interp_linear_half_up : interpolations[Slot % Count];
  constexpr layout pixels = layouts[Slot / Count % 6];
  // Takes in linear_half_up, which is -1. Slot 3 goes on below, as Catmull-Rom needs channel_rows.
  if constexpr (Slot < 3) {  // those of 8u_c1, but for Catmull-Rom
    run_kernel<IsAffine, uint8_t, rows>(interpolation, pixels, call);
  } else {
    using T = std::tuple_element_t<type, std::tuple<uint8_t, float, uint16_t, double>>;
    if constexpr (pixels.stride > 1 && packs_channels<T>(interpolation)) {
      run_kernel<IsAffine, packed<T, pixels>, rows>(interpolation, pixels, call);
    } else {
      run_kernel<IsAffine, T, channel_rows>(interpolation, pixels, call);
    }
  }
}

template <int Slot>
void affine_slot(const void* src, void* dst, int srcStep, int dstStep, int yFirst, int yLast,
                 const ruk_warp_row_span* rowSpans, const double coeffs[2][3], int xMax, int yMax,
                 void*) {
  run_slot<true, Slot, 4>(
      {src, srcStep, dst, dstStep, {yFirst, yLast}, rowSpans, coeffs, {xMax, yMax}});
}

template <int Slot>
void plain_slot(const void* src, void* dst, int srcStep, int dstStep, int yFirst, int yLast,
                const ruk_warp_row_span* spans, const double coeffs[3][3], void*, int lastX,
                int lastY) {
  run_slot<false, Slot, 4>(
      {src, srcStep, dst, dstStep, {yFirst, yLast}, spans, coeffs, {lastX, lastY}});
}

template <int Slot>
void clipped_slot(const void* src, void* dst, int srcStep, int dstStep, int yFirst, int yLast,
                  const ruk_warp_row_span* spans, const double coeffs[3][3], void*, int roiX0,
                  int roiY0, int roiX1, int roiY1, int lastX, int lastY) {
  const box roi = {double(roiX0), double(roiY0), double(roiX1), double(roiY1)};
  run_slot<false, Slot, 3>(
      {src, srcStep, dst, dstStep, {yFirst, yLast}, spans, coeffs, {lastX, lastY}, {true, roi}});
}

template <class Slots>
struct tables;
template <int... Slot>
struct tables<std::integer_sequence<int, Slot...>> {
  // An entry's place is its place in the sequence, not its slot: in of_8u_c1 the fourth holds slot
  // -1.
  static constexpr ruk_warp_affine_row_kernel* affine[] = {affine_slot<Slot>...};
  static constexpr ruk_warp_perspective_row_kernel* perspective[] = {plain_slot<Slot>...};
  static constexpr ruk_warp_perspective_clip_kernel* perspective_clip[] = {clipped_slot<Slot>...};
};
template <int Count>
using full = tables<std::make_integer_sequence<int, Count>>;
using of_8u_c1 = tables<std::integer_sequence<int, 0, 1, 2, linear_half_up>>;

}  // namespace

ruk_warp_kernels ruk_warp_kernel_table() {
  // Each count goes with its own member. Clipped slots from 72 on would have type 4, which the
  // tuple in run_slot lacks.
  return {full<96>::affine, full<72>::perspective, full<54>::perspective_clip};
}

ruk_warp_kernels ruk_warp_kernel_table_8u_c1() {
  // Slots 0 to 2 mean the same with either count, so one sequence serves all three.
  return {of_8u_c1::affine, of_8u_c1::perspective, of_8u_c1::perspective_clip};
}

}  // namespace LEVEL
