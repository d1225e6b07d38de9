// The forms of images, and what a warp does differently for them: which kernels it calls, which
// planes they get, and how edges are smoothed.
#pragma once

#include "kit/core/level.h"
#include "kit/warp/channel.h"
#include "kit/warp/kernel_table.h"
#include "kit/warp/outline.h"

namespace LEVEL {
namespace {

enum class motion { affine, perspective };

// A planar image is given by an array of its planes' addresses.
struct image_form {
  int type, layout_code;  // as in the slots of the kernels
  ruk_warp_kernels kernels;
  void (*smooth_edges)(void* dst, int step, layout pixels, const outline& covered);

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
};

// Names no other kernels, so that a program without other images to warp holds none.
image_form form_8u_c1() { return {0, 0, ruk_warp_kernel_table_8u_c1(), smooth_channels<uint8_t>}; }

// The form of a code, which is layout + 8 * type.
image_form form_of(int code) {
  if (code == 0) return form_8u_c1();
  constexpr decltype(image_form::smooth_edges) smooth[] = {
      smooth_channels<uint8_t>, smooth_channels<float>, smooth_channels<uint16_t>,
      smooth_channels<double>};
  const int type = code >> 3;
  return {type, code & 7, ruk_warp_kernel_table(), smooth[type & 3]};
}

}  // namespace
}  // namespace LEVEL
