// Colour conversions: 4:2:0 to and from 4:2:2, a matrix on three planes, and YUV to RGB.
#include "kit/stat/color.h"

#include <cstring>

#include "kit/core/checks.h"
#include "kit/core/control.h"
#include "kit/core/level.h"
#include "kit/core/rows.h"
#include "kit/stat/color_rules.h"

namespace LEVEL {
namespace {

// A pixel of packed 4:2:2: its luma in the low byte, in the high one its half of a chroma pair.
using packed = uint16_t;

// Moves the start to row y and keeps the step, so that row 0 of the result is row y of the image.
// The copy leaves the caller's `rows` as it was.
template <class T>
rows<T> from_row(rows<T> image, int y) {
  image.first = image[y];
  return image;
}

// Reads the arrays themselves, so callers must have tested those for null first.
template <class... T>
bool all_planes(T* const*... planes) {
  return ((planes[0] && planes[1] && planes[2]) && ...);
}

void transform(const int16_t* const src[3], int srcStep, int16_t* const dst[3], int dstStep,
               ruk_size roi, const float matrix[3][4]) {
  // The copy takes `sizeof weights` bytes, so `color_matrix` must keep the layout of the argument:
  // three rows of four floats.
  color_matrix weights;
  std::memcpy(&weights, matrix, sizeof weights);
  for (int y = 0; y < roi.height; y++) {
    const auto from = [=](int k) { return rows(src[k], srcStep)[y]; };
    const auto to = [=](int k) { return rows(dst[k], dstStep)[y]; };
    transform_row<1, int16_t>(roi.width, {to(0), to(1), to(2)}, {from(0), from(1), from(2)},
                              weights);
  }
}

// What U and V, less 128, add to the luma, in 1/65536.
constexpr int v_to_red = 74711;     // 1.140
constexpr int u_to_green = -25821;  // -0.394
constexpr int v_to_green = -38076;  // -0.581
constexpr int u_to_blue = 133169;   // 2.032
// Half of 65536 turns the rounding down of the shift into rounding to the nearest. For V - 128 = 4
// the red offset is 4.56, which gives 5 with the bias and 4 without.
constexpr int red_and_blue_bias = is_baseline ? 1 << 15 : 0;

// Two neighbouring pixels of a plane. Taken as one word they keep to the lane of their chroma.
using byte_pair = uint16_t;

// Each half is clamped before they are joined, or a negative left value would spill its sign bits
// over the right one. Luma 0xF010 and an offset of 40 give 56 and 280, which is cut to 255:
// 0xFF38.
byte_pair add_to_both(byte_pair luma, int16_t offset) {
  const int16_t left = clamp<int16_t>((luma & 0xFF) + offset, 0, 255);
  const int16_t right = clamp<int16_t>((luma >> 8) + offset, 0, 255);
  return left | right << 8;
}

// Converts the blocks of 2 x 2 pixels that one row of chroma serves.
void convert_blocks(int blocks, rows<const byte_pair> luma, const uint8_t* u_row,
                    const uint8_t* v_row, rows<byte_pair> red, rows<byte_pair> green,
                    rows<byte_pair> blue) {
#pragma GCC ivdep
  for (int x = 0; x < blocks; x++) {
    const int u = u_row[x] - 128;
    const int v = v_row[x] - 128;
    // The shift rounds towards minus infinity, so without the bias V - 128 = -1 gives -2, not -1.
    // The offsets stay within about 260 either way, which fits 16 bits.
    const int16_t to_red = (v_to_red * v + red_and_blue_bias) >> 16;
    // Both products are summed before the one shift, so the fraction is dropped once. With U and V
    // at 129 this gives -1, where two separate shifts would give -2.
    const int16_t to_green = (u_to_green * u + v_to_green * v) >> 16;
    const int16_t to_blue = (u_to_blue * u + red_and_blue_bias) >> 16;
    for (int y = 0; y < 2; y++) {
      // Read once before the three writes, so that storing red cannot change what green and blue
      // are made from.
      const byte_pair pair = luma[y][x];
      red[y][x] = add_to_both(pair, to_red);
      green[y][x] = add_to_both(pair, to_green);
      blue[y][x] = add_to_both(pair, to_blue);
    }
  }
}

}  // namespace

ruk_status ruk_ycbcr420_to_ycbcr422_8u_p2c2(const uint8_t* srcY, int srcYStep,
                                            const uint8_t* srcCbCr, int srcCbCrStep, uint8_t* dst,
                                            int dstStep, ruk_size roi) {
  const rows luma(srcY, srcYStep);
  const rows chroma(srcCbCr, srcCbCrStep);
  const rows to(reinterpret_cast<packed*>(dst), dstStep);
  // The checks see the even size, so a width of 1 counts as 0, and 5 x 3 is handled as 4 x 2.
  const ruk_size even = {roi.width & ~1, roi.height & ~1};
  if (ruk_status status = check_images<steps::any>(even, luma, chroma, to)) return status;
  const auto pack = [](uint8_t low, uint8_t high) { return packed(low | high << 8); };
  for (int y = 0; y < even.height; y += 2) {
    // A step of 0 makes both output rows read the same chroma row. Its bytes alternate Cb and Cr,
    // so byte x already belongs to pixel x.
    const rows<const uint8_t> repeated(chroma[y / 2], 0);
    map(even.width, 2, pack, from_row(to, y), from_row(luma, y), repeated);
  }
  return rukStsNoErr;
}

ruk_status ruk_ycbcr422_to_ycbcr420_8u_c2p2(const uint8_t* src, int srcStep, uint8_t* dstY,
                                            int dstYStep, uint8_t* dstCbCr, int dstCbCrStep,
                                            ruk_size roi) {
  const rows from(reinterpret_cast<const packed*>(src), srcStep);
  const rows luma(dstY, dstYStep);
  const rows chroma(dstCbCr, dstCbCrStep);
  const ruk_size even = {roi.width & ~1, roi.height & ~1};
  if (ruk_status status = check_images<steps::any>(even, from, luma, chroma)) return status;
  const auto luma_of = [](packed x) { return uint8_t(x); };
  const auto chroma_of = [](packed x) { return uint8_t(x >> 8); };
  for (int y = 0; y < even.height; y += 2) {
    map(even.width, 2, luma_of, from_row(luma, y), from_row(from, y));
    // One row only: the chroma of the second row of each pair is dropped, not averaged in.
    map(even.width, 1, chroma_of, from_row(chroma, y / 2), from_row(from, y));
  }
  return rukStsNoErr;
}

ruk_status ruk_color_matrix32f_16s_p3(const int16_t* const src[3], int srcStep,
                                      int16_t* const dst[3], int dstStep, ruk_size roi,
                                      const float matrix[3][4]) {
  // `all_planes` must come last, as it reads through `src` and `dst`.
  if (!src || !dst || !matrix || !all_planes(src, dst)) return rukStsNullPtrErr;
  if (roi.width <= 0 || roi.height <= 0) return rukStsSizeErr;
  if (srcStep <= 0 || dstStep <= 0) return rukStsStepErr;
  // Cleared rounding bits select rounding to the nearest even value. Outside this call the
  // caller's mode would decide the results.
  with_control({.cleared = rounding_bits},
               [=] { transform(src, srcStep, dst, dstStep, roi, matrix); });
  return rukStsNoErr;
}

ruk_status ruk_yuv420_to_rgb_8u_p3(const uint8_t* const src[3], const int srcStep[3],
                                   uint8_t* const dst[3], int dstStep, ruk_size roi) {
  if (!src || !srcStep || !dst) return rukStsNullPtrErr;
  if (roi.width <= 0 || roi.height <= 0) return rukStsSizeErr;
  // Tested after the size, so a call with a bad size and a null plane reports the size; the matrix
  // function above reports the pointer.
  if (!all_planes(src, dst)) return rukStsNullPtrErr;
  const rows luma(reinterpret_cast<const byte_pair*>(src[0]), srcStep[0]);
  const rows u(src[1], srcStep[1]);
  const rows v(src[2], srcStep[2]);
  const rows red(reinterpret_cast<byte_pair*>(dst[0]), dstStep);
  const rows green(reinterpret_cast<byte_pair*>(dst[1]), dstStep);
  const rows blue(reinterpret_cast<byte_pair*>(dst[2]), dstStep);
  // A region of 5 x 3 takes one pass of two blocks and leaves its last row and column unwritten.
  for (int y = 0; y + 1 < roi.height; y += 2) {
    convert_blocks(roi.width / 2, from_row(luma, y), u[y / 2], v[y / 2], from_row(red, y),
                   from_row(green, y), from_row(blue, y));
  }
  // The even part has been converted by now, so rukStsDoubleSize does not mean that the call did
  // nothing, unless a side is 1.
  return roi.width % 2 != 0 || roi.height % 2 != 0 ? rukStsDoubleSize : rukStsNoErr;
}

}  // namespace LEVEL
