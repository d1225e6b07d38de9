// One copy, one fill, one packing and one border, for all element types.
#include "kit/core/move.h"

#include "kit/core/checks.h"
#include "kit/core/move_rules.h"
#include "kit/core/rows.h"

namespace LEVEL {
namespace {

// Every copy in this file comes through here, whether of a vector or an image. Any nonzero status
// from the check ends the call before a row is touched. T is deduced from both arguments, so
// source and destination must have the same element type.
template <ruk_traffic traffic, class T>
ruk_status copy(rows<const T> src, rows<T> dst, ruk_size roi) {
  if (ruk_status status = check_images<steps::any>(roi, src, dst)) return status;
  each_row<traffic>(roi.width, roi.height, copy_row<T>, dst, src);
  return rukStsNoErr;
}

// A map without sources: the function takes no arguments and yields its own copy of the value for
// each element. T may also be a whole pixel, as ruk_set_16u_c3 uses it.
template <ruk_traffic traffic, class T>
ruk_status fill(T value, rows<T> dst, ruk_size roi) {
  return checked_map<steps::any, traffic>(roi, [=] { return value; }, dst);
}

// In registers of 32 bytes the compiler would take twice as many shuffles for as many pixels.
template <ruk_traffic traffic, class T>
__attribute__((noinline, target("prefer-vector-width=128"))) ruk_status
pack(const T* const planes[3], int srcStep, T* dst, int dstStep, ruk_size roi) {
  // The array of planes is indexed on the next lines, before checked_map sees anything, so it has
  // to be tested here.
  if (!planes) return rukStsNullPtrErr;
  const rows red(planes[0], srcStep);
  const rows green(planes[1], srcStep);
  const rows blue(planes[2], srcStep);
  // Seen as rows of three-element pixels, the destination has the same width in the region as each
  // plane. A region 4 wide reads 4 elements from every plane and writes 12.
  const rows packed(reinterpret_cast<pixel<T, 3>*>(dst), dstStep);
  // The order of the planes in the array becomes the order of the elements in memory: planes[0]
  // first, planes[2] last.
  const auto join = [](T r, T g, T b) { return pixel<T, 3>{{r, g, b}}; };
  return checked_map<steps::any, traffic>(roi, join, packed, red, green, blue);
}

// Serves the replicating functions of all element types. The border at the right and at the bottom
// has no parameter of its own: it is what `dstRoi` leaves over.
template <class T>
ruk_status replicate_border(const T* src, int srcStep, ruk_size srcRoi, T* dst, int dstStep,
                            ruk_size dstRoi, int top, int left) {
  // A null pointer stands for "no constant value", where the constant border functions pass the
  // address of theirs. The variable gives it the element type.
  const T* const no_constant = nullptr;
  rows destination(dst, dstStep);
  // Equal pointers mean that the image already lies inside its destination, and both then point at
  // the image's first pixel. The destination's origin is therefore moved to the corner of the
  // border: with top 2 and left 3, two rows up and three elements back. Both views share one
  // buffer, so `dstStep` replaces `srcStep`. Null pointers are not moved and reach surround as
  // they are.
  if (src == dst && dst) {
    srcStep = dstStep;
    destination.first = destination[-ptrdiff_t(top)] - left;
  }
  return surround(rows(src, srcStep), srcRoi, destination, dstRoi, top, left, no_constant);
}

}  // namespace

// A vector is handled as an image of one row. The step of 0 does no harm, since there is no second
// row to reach.
ruk_status ruk_copy_8u(const uint8_t* src, uint8_t* dst, int len) {
  return copy<ruk_traffic_copy>(rows(src, 0), rows(dst, 0), {len, 1});
}
ruk_status ruk_copy_32s(const int32_t* src, int32_t* dst, int len) {
  return copy<ruk_traffic_copy>(rows(src, 0), rows(dst, 0), {len, 1});
}
ruk_status ruk_copy_32f(const float* src, float* dst, int len) {
  return copy<ruk_traffic_copy>(rows(src, 0), rows(dst, 0), {len, 1});
}

ruk_status ruk_set_8u(uint8_t value, uint8_t* dst, int len) {
  return fill<ruk_traffic_fill_8u>(value, rows(dst, 0), {len, 1});
}
// The traffic constant goes by the size of the element here: 32-bit integers and floats share one,
// while bytes and doubles have their own.
ruk_status ruk_set_32s(int32_t value, int32_t* dst, int len) {
  return fill<ruk_traffic_fill_32>(value, rows(dst, 0), {len, 1});
}
ruk_status ruk_set_32f(float value, float* dst, int len) {
  return fill<ruk_traffic_fill_32>(value, rows(dst, 0), {len, 1});
}
ruk_status ruk_set_64f(double value, double* dst, int len) {
  return fill<ruk_traffic_fill_64f>(value, rows(dst, 0), {len, 1});
}

ruk_status ruk_copy_8u_c1(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep,
                          ruk_size roi) {
  return copy<ruk_traffic_copy_image>(rows(src, srcStep), rows(dst, dstStep), roi);
}
ruk_status ruk_copy_16u_c1(const uint16_t* src, int srcStep, uint16_t* dst, int dstStep,
                           ruk_size roi) {
  return copy<ruk_traffic_copy_image>(rows(src, srcStep), rows(dst, dstStep), roi);
}
ruk_status ruk_copy_32s_c1(const int32_t* src, int srcStep, int32_t* dst, int dstStep,
                           ruk_size roi) {
  return copy<ruk_traffic_copy_image>(rows(src, srcStep), rows(dst, dstStep), roi);
}
// Unlike the integer image copies, which share a constant, this one has its own, so it can't
// simply be merged with them.
ruk_status ruk_copy_32f_c1(const float* src, int srcStep, float* dst, int dstStep, ruk_size roi) {
  return copy<ruk_traffic_copy_image_32f>(rows(src, srcStep), rows(dst, dstStep), roi);
}

// One step serves all three planes, so their rows must be equally far apart.
ruk_status ruk_copy_8u_p3c3(const uint8_t* const src[3], int srcStep, uint8_t* dst, int dstStep,
                            ruk_size roi) {
  return pack<ruk_traffic_pack_8u>(src, srcStep, dst, dstStep, roi);
}
ruk_status ruk_copy_16s_p3c3(const int16_t* const src[3], int srcStep, int16_t* dst, int dstStep,
                             ruk_size roi) {
  return pack<ruk_traffic_pack_16s>(src, srcStep, dst, dstStep, roi);
}

ruk_status ruk_set_8u_c1(uint8_t value, uint8_t* dst, int dstStep, ruk_size roi) {
  return fill<ruk_traffic_fill_image>(value, rows(dst, dstStep), roi);
}
ruk_status ruk_set_16u_c1(uint16_t value, uint16_t* dst, int dstStep, ruk_size roi) {
  return fill<ruk_traffic_fill_image>(value, rows(dst, dstStep), roi);
}
ruk_status ruk_set_16s_c1(int16_t value, int16_t* dst, int dstStep, ruk_size roi) {
  return fill<ruk_traffic_fill_image>(value, rows(dst, dstStep), roi);
}
ruk_status ruk_set_32f_c1(float value, float* dst, int dstStep, ruk_size roi) {
  return fill<ruk_traffic_fill_image>(value, rows(dst, dstStep), roi);
}
ruk_status ruk_set_16u_c3(const uint16_t value[3], uint16_t* dst, int dstStep, ruk_size roi) {
  // `value` is read here, before fill makes its checks, so it must be tested first.
  if (!dst || !value) return rukStsNullPtrErr;
  const element<uint16_t>* const levels = value;
  // The three levels are copied before anything is written, so the fill does not depend on the
  // caller's array afterwards. Levels 1, 2, 3 and a region 2 wide give a row of 1 2 3 1 2 3.
  const pixel<uint16_t, 3> repeated = {{levels[0], levels[1], levels[2]}};
  const rows packed(reinterpret_cast<pixel<uint16_t, 3>*>(dst), dstStep);
  return fill<ruk_traffic_fill_image>(repeated, packed, roi);
}

// With `src` equal to `dst` the border is made in place. The buffer must then hold
// `topBorderHeight` rows above that pointer and `leftBorderWidth` elements before it in each row.
ruk_status ruk_copy_replicate_border_8u_c1(const uint8_t* src, int srcStep, ruk_size srcRoi,
                                           uint8_t* dst, int dstStep, ruk_size dstRoi,
                                           int topBorderHeight, int leftBorderWidth) {
  return replicate_border(src, srcStep, srcRoi, dst, dstStep, dstRoi, topBorderHeight,
                          leftBorderWidth);
}
ruk_status ruk_copy_replicate_border_16u_c1(const uint16_t* src, int srcStep, ruk_size srcRoi,
                                            uint16_t* dst, int dstStep, ruk_size dstRoi,
                                            int topBorderHeight, int leftBorderWidth) {
  return replicate_border(src, srcStep, srcRoi, dst, dstStep, dstRoi, topBorderHeight,
                          leftBorderWidth);
}
ruk_status ruk_copy_replicate_border_16s_c1(const int16_t* src, int srcStep, ruk_size srcRoi,
                                            int16_t* dst, int dstStep, ruk_size dstRoi,
                                            int topBorderHeight, int leftBorderWidth) {
  return replicate_border(src, srcStep, srcRoi, dst, dstStep, dstRoi, topBorderHeight,
                          leftBorderWidth);
}

// Goes to surround directly, without the in-place adjustment of replicate_border, so `dst` is
// taken as the corner of the bordered image even where it equals `src`. The address of the
// parameter is good for the length of the call.
ruk_status ruk_copy_const_border_8u_c1(const uint8_t* src, int srcStep, ruk_size srcRoi,
                                       uint8_t* dst, int dstStep, ruk_size dstRoi,
                                       int topBorderHeight, int leftBorderWidth, uint8_t value) {
  return surround(rows(src, srcStep), srcRoi, rows(dst, dstStep), dstRoi, topBorderHeight,
                  leftBorderWidth, &value);
}
ruk_status ruk_copy_const_border_16u_c1(const uint16_t* src, int srcStep, ruk_size srcRoi,
                                        uint16_t* dst, int dstStep, ruk_size dstRoi,
                                        int topBorderHeight, int leftBorderWidth, uint16_t value) {
  return surround(rows(src, srcStep), srcRoi, rows(dst, dstStep), dstRoi, topBorderHeight,
                  leftBorderWidth, &value);
}
// An image of 4 by 3 in a destination of 8 by 6, with top 1 and left 2, leaves 2 columns at the
// right and 2 rows at the bottom for the border.
ruk_status ruk_copy_const_border_16s_c1(const int16_t* src, int srcStep, ruk_size srcRoi,
                                        int16_t* dst, int dstStep, ruk_size dstRoi,
                                        int topBorderHeight, int leftBorderWidth, int16_t value) {
  return surround(rows(src, srcStep), srcRoi, rows(dst, dstStep), dstRoi, topBorderHeight,
                  leftBorderWidth, &value);
}

}  // namespace LEVEL
