// Which planes a frame or image has to resize, and what is logged where one fails.
#include "registration/frame_scaling.h"

#include <optional>

#include "base/status.h"
#include "registration/gdc_scale.h"
#include "util/frame_convert.h"
#include "util/owned_plane.h"
#include "util/planar_image.h"
#include "util/resize_plane.h"

// Readers of logs know these lines by their numbers, which stay the same wherever the code stands.
#define CHECK_AT(line, condition, status, ...) \
  LX_CHECK_AT(line, condition, status, QZ_LX_WARP_ENGINE_REF, __VA_ARGS__)
// The number is passed in rather than taken from __LINE__, and __func__ names the function in
// which the macro stands.
#define TRACE_ENTRY(line) LX_LOG_AT(line, TRACE, QZ_LX_WARP_ENGINE_REF, "{ %s", __func__)
#define TRACE_EXIT(line) \
  LX_LOG_AT(line, TRACE, QZ_LX_WARP_ENGINE_REF, "  %s : %d }", __func__, line)

namespace {

// Gives an empty result for an unknown value, which each caller turns into its own log line and
// return code.
std::optional<ruk_interpolation> kit_interpolation(uint32_t interpolation) {
  switch (interpolation) {
    case qz_lx_scale_interp_nearest:
      return ruk_interp_nearest;
    case qz_lx_scale_interp_bilinear:
      return ruk_interp_linear;
    case qz_lx_scale_interp_bicubic:
      return ruk_interp_cubic_bc;
    case qz_lx_scale_interp_super:
      return ruk_interp_super;
    case qz_lx_scale_interp_lanczos:
      return ruk_interp_lanczos;
    default:
      return {};
  }
}

// Samples beyond the source's sides repeat its outermost pixels.
bool scale(plane<const uint8_t> src, plane<uint8_t> dst, ruk_interpolation method) {
  return qz_lx_resize_plane(src, dst, method, ruk_border_repl) == rukStsNoErr;
}

// The two chroma channels of NV12 are interleaved, so each is pulled out into a plane of its own,
// scaled there and woven back. The result is -1 if the luma or an allocation fails and 1 if a
// chroma channel does; by then the scaled luma is already in `dst`.
int scale_nv12_frame(const qz_frame& src, const qz_frame& dst, ruk_interpolation method) {
  CHECK_AT(3175, scale(luma_of(src), luma_of(dst), method), -1, "Failed to scale Y plane.");
  const owned_plane<uint8_t> from(src.width / 2, src.height / 2);
  const owned_plane<uint8_t> to(dst.width / 2, dst.height / 2);
  CHECK_AT(3183, from, -1, "Failed to allocate chroma plane.");
  CHECK_AT(3186, to, -1, "Failed to allocate output chroma plane.");
  // With these arguments neither copy can fail.
  const auto scale_channel = [&](int channel) {
    // Both channels use the same two temporary planes, so one has to be written back before the
    // next is read.
    qz_copy_nv12_channel(&src, from, channel);
    if (!scale(from, to, method)) return false;
    qz_copy_to_nv12_channel(to, &dst, channel);
    return true;
  };
  CHECK_AT(3193, scale_channel(1), 1, "Failed to U scale plane.");
  CHECK_AT(3203, scale_channel(2), 1, "Failed to scale V plane.");
  return 0;
}

// Scales the three planes in order and stops at the first failure, which leaves the earlier ones
// written. Every failure gives 1, and none of them logs the closing trace.
int scale_frame_ruk(const qz_lx_planar_image& src, const qz_lx_planar_image& dst,
                    int32_t interpolation) {
  TRACE_ENTRY(3041);
  CHECK_AT(3044, src.type == dst.type, 1, "Formats of input and output frame differs!");
  const std::optional<ruk_interpolation> method = kit_interpolation(interpolation);
  CHECK_AT(3071, method, 1, "Invalid interpolation type!");
  const bool full_planes = src.type == qz_lx_planar_yuv444 || src.type == qz_lx_planar_rgb;
  CHECK_AT(3120, full_planes || src.type == qz_lx_planar_yuv420, 1,
           "Frame format for scaling unsupported!");
  for (int index = 0; index < 3; index++) {
    const bool scaled = scale(plane_of(src, index), plane_of(dst, index), *method);
    // The two checks differ only in the number they log. If a plane of a yuv420 image fails,
    // `full_planes` is false, so this one passes and the next logs 3112; for yuv444 or rgb this
    // one logs 3091 and returns.
    CHECK_AT(3091, scaled || !full_planes, 1, "Scale plane failed for plane %d!", index);
    CHECK_AT(3112, scaled, 1, "Scale plane failed for plane %d!", index);
  }
  TRACE_EXIT(3124);
  return 0;
}

// A row that is longer than the stride would leave the buffer at the end of a plane.
bool holds_its_rows(const qz_lx_planar_image* image) {
  // A null image fails too, so the caller can dereference both images after this test.
  return image && image->stride >= image->width;
}

}  // namespace

// Gives 0 on success, -1 for missing frames or differing formats, -2 for an unknown interpolation,
// 3 for an unsupported format and 1 where a plane fails. NV12 frames pass on the codes of
// scale_nv12_frame, where -1 can also mean a failed luma or allocation.
int qz_lx_scale_qz_frame(const qz_frame* src, const qz_frame* dst, uint32_t interpolation) {
  CHECK_AT(3228, src && dst, -1, "Invalid input args!");
  CHECK_AT(3229, src->format == dst->format, -1, "Invalid input args!");
  const std::optional<ruk_interpolation> method = kit_interpolation(interpolation);
  CHECK_AT(3254, method, -2, "Unknown interpolation mode.");
  const auto scale_channel = [&](int channel) {
    return scale(planes_of(*src)[channel], planes_of(*dst)[channel], *method);
  };
  switch (src->format) {
    case qz_frame_format_nv12:
      return scale_nv12_frame(*src, *dst, *method);
    case qz_frame_format_raw:
      CHECK_AT(3272, scale(luma_of(*src), luma_of(*dst), *method), 1, "Failed to scale plane.");
      return 0;
    case qz_frame_format_yuv444:
      // The first plane that fails ends the chain, so the later ones are not touched.
      CHECK_AT(3294, scale_channel(0) && scale_channel(1) && scale_channel(2), 1,
               "Failed to scale plane.");
      return 0;
    case qz_frame_format_yuv420:
      // Luma and chroma are checked apart because they log different numbers under the same text.
      CHECK_AT(3314, scale_channel(0), 1, "Failed to scale plane.");
      CHECK_AT(3327, scale_channel(1) && scale_channel(2), 1, "Failed to scale plane.");
      return 0;
    default:
      LX_LOG_AT(3337, ERROR, QZ_LX_WARP_ENGINE_REF, "Unsupported frame format.");
      return 3;
  }
}

int32_t qz_lx_scale_frame(const qz_lx_planar_image* src, qz_lx_planar_image* dst,
                          int32_t interpolation, int32_t gdc_model) {
  TRACE_ENTRY(3132);
  CHECK_AT(__LINE__, holds_its_rows(src) && holds_its_rows(dst), 1, "Invalid input args!");
  CHECK_AT(3145, gdc_model >= 0 && gdc_model <= 2, 1, "Invalid gdc model value!");
  // Model 0 resizes plane by plane with the kit, which knows only the interpolations listed above;
  // 1 and 2 go to the GDC scaler with the caller's value unchanged. The two report success
  // differently, so each is compared with its own code.
  const bool scaled = gdc_model == 0
                          ? scale_frame_ruk(*src, *dst, interpolation) == 0
                          : scale_frame_gdc(*src, *dst, interpolation, gdc_model) == QZ_LX_ALGO_OK;
  // Whatever went wrong, the caller sees 1; the closing trace appears only after success.
  if (!scaled) return 1;
  TRACE_EXIT(3149);
  return 0;
}
