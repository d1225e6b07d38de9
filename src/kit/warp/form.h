// The forms of images, and what a warp does differently for them: which kernel it calls, which
// planes that gets, and how edges are smoothed.
#pragma once

#include "kit/core/level.h"
#include "kit/warp/channel.h"
#include "kit/warp/kernel_table.h"
#include "kit/warp/outline.h"
#include "kit/warp/transform.h"

namespace LEVEL {
namespace {

enum class motion { affine, perspective };

// A warp that lacks only its pixels. A planar image is given by an array of its planes' addresses.
struct prepared_warp {
  const void* src;
  int src_step;
  ruk_point last;  // the source's last column and row
  void* dst;
  int dst_step;
  span ys;
  const span* spans;
  const transform& to_source;
  const box* window;  // a pixel keeps its value if its position is outside; null if none can be
};

struct image_form {
  int type, layout_code;  // as in the slots of the kernels
  ruk_warp_kernels kernels;
  void (*smooth)(void* dst, int step, layout pixels, const outline& covered);

  bool is_8u_c1() const { return type == 0 && layout_code == 0; }
  bool has_kernels(motion kind) const {
    const int types = kind == motion::affine ? 4 : 3;
    return type >= 0 && type < types && layout_code < 6;
  }

  layout pixels() const { return layouts[layout_code]; }

  // None if the channels are interleaved.
  int planes() const { return channel{pixels(), 0}.is_plane() ? pixels().channels : 0; }

  bool has_planes(const void* image) const {
    for (int i = 0; i < planes(); i++) {
      if (!static_cast<const void* const*>(image)[i]) return false;
    }
    return true;
  }

  void draw(motion kind, ruk_interpolation interpolation, const prepared_warp& warp) const {
    // Kernels are given the destination from the first of the rows on. The caller's array of planes
    // stays as it is, for another call may be using it.
    const auto from_first_row = [&](void* plane) -> void* {
      return static_cast<char*>(plane) + ptrdiff_t(warp.ys.first) * warp.dst_step;
    };
    void* moved[4];
    for (int i = 0; i < planes(); i++) moved[i] = from_first_row(static_cast<void**>(warp.dst)[i]);
    void* const dst = planes() > 0 ? moved : from_first_row(warp.dst);

    const int method = interpolation == ruk_interp_linear_half_up ? 3 : interpolation / 2;
    const auto run = [&](auto* slots, int methods, auto... others) {
      const int slot = method + methods * (layout_code + 6 * type);
      slots[slot](warp.src, dst, warp.src_step, warp.dst_step, warp.ys.first, warp.ys.last,
                  warp.spans, warp.to_source.c, others...);
    };
    const auto [last_x, last_y] = warp.last;
    if (kind == motion::affine) {
      run(kernels.affine, 4, last_x, last_y, nullptr);
    } else if (!warp.window) {
      run(kernels.perspective, 4, nullptr, last_x, last_y);
    } else {
      const auto [left, top, right, bottom] = *warp.window;
      run(kernels.perspective_clip, 3, nullptr, int(left), int(top), int(right), int(bottom),
          last_x, last_y);
    }
  }

  void smooth_edges(void* dst, int step, const outline& covered) const {
    smooth(dst, step, pixels(), covered);
  }
};

// Names no other kernels, so that a program without other images to warp holds none.
image_form form_8u_c1() { return {0, 0, ruk_warp_kernel_table_8u_c1(), smooth_channels<uint8_t>}; }

// The form of a code, which is layout + 8 * type.
image_form form_of(int code) {
  if (code == 0) return form_8u_c1();
  constexpr decltype(image_form::smooth) smooth[] = {
      smooth_channels<uint8_t>, smooth_channels<float>, smooth_channels<uint16_t>,
      smooth_channels<double>};
  const int type = code >> 3;
  return {type, code & 7, ruk_warp_kernel_table(), smooth[type & 3]};
}

}  // namespace
}  // namespace LEVEL
