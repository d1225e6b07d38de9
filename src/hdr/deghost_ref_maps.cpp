// All is worked out at half the size: differences where they can be trusted, their luma and chroma,
// and of each a cleaned map. Only the luma's is doubled again. The kit is given only planes that
// were allocated, so it has nothing to refuse.
#include "hdr/deghost_ref_maps.h"

#include "hdr/deghost_ref_filters.h"
#include "kit/stat/color.h"
#include "kit/stat/lut.h"
#include "util/color_planes.h"
#include "util/dumps.h"
#include "util/owned_plane.h"
#include "util/plane_ops.h"
#include "util/scalar_math.h"

namespace {

// 0 where a channel is too dark in both frames, or saturated in both, else 255.
void find_valid(rgb_planes<const uint8_t> other, rgb_planes<const uint8_t> matched,
                const qz_lx_deghost_params& params, rgb_planes<uint8_t> valid) {
  // The bounds go crosswise, unlike those of deghost.h. They differ only by a channel's margin.
  for (int c = 0; c < 3; c++) {
    const uint8_t o_high = params.ref_bounds[c].high, m_high = params.other_bounds[c].high;
    const auto not_saturated = [=](int o, int m) { return o < o_high || m < m_high ? 255 : 0; };
    transform_plane(valid[c], not_saturated, other[c], matched[c]);
  }
  if (params.joint_saturation) {
    const auto in_all = [](int r, int g, int b) { return r & g & b; };
    transform_plane(valid.r, in_all, valid.r, valid.g, valid.b);
    copy_plane(valid.r, valid.g);
    copy_plane(valid.r, valid.b);
  }
  for (int c = 0; c < 3; c++) {
    const uint8_t o_low = params.ref_bounds[c].low, m_low = params.other_bounds[c].low;
    const auto not_dark = [=](int mask, int o, int m) {
      return o >= o_low || m >= m_low ? mask : 0;
    };
    transform_plane(valid[c], not_dark, valid[c], other[c], matched[c]);
    qz_lx_log_pgm_frame_8u_p1(3, valid[c], {"exclusion_mask_%c", "RGB"[c]});
  }
}

// From differences of R, G and B to those of Y, U and V, in place.
void convert_to_yuv(rgb_planes<int16_t> differences, int32_t form) {
  if (form == 0) return qz_lx_color_matrix_16s(differences, differences, rgb_to_yuv_matrix);
  constexpr float matrix[3][4] = {
      {0.299f, 0.587f, 0.114f}, {-0.16874f, -0.33126f, 0.5f}, {0.5f, -0.41869f, -0.08131f}};
  const auto [r, g, b] = differences;
  int16_t* const planes[] = {r.data, g.data, b.data};
  (void)ruk_color_matrix32f_16s_p3(planes, r.step, planes, r.step, r.size(), matrix);
}

void apply_ramp(plane<uint8_t> map, ghost_ramp ramp, int32_t form) {
  if (form == 0) {
    const auto on_ramp = [=](int distance) {
      if (distance < ramp.low) return 0;
      if (distance >= ramp.high) return 255;
      return std::min(qz_lx_round_shift((distance - ramp.low) * ramp.gain, ramp.shift), 255);
    };
    return transform_plane(map, on_ramp, map);
  }
  const int32_t levels[] = {0, ramp.low, ramp.high, 256};
  const int32_t values[] = {0, 0, 255, 255};
  (void)ruk_lut_linear_8u_c1(map.data, map.step, map.data, map.step, map.size(), values, levels, 4);
}

// What luma and chroma each have of their own.
struct map_settings {
  const char* name;
  ghost_ramp ramp;
  int erode_gain;
  int dilate_gain;
};

// Turns distances into ghosts, in place. The erosion drops what is weak or alone, the dilation
// grows the rest, and the blur softens its edge.
void find_ghosts(plane<uint8_t> map, const map_settings& settings, int32_t form,
                 plane<const uint8_t> reliability, plane<uint8_t> spare) {
  const ghost_filters filters = ghost_filters_of(form);
  apply_ramp(map, settings.ramp, form);
  qz_lx_log_pgm_frame_8u_p1(3, map, {"thr_%s", settings.name});
  filters.erode(map, spare, settings.erode_gain);
  qz_lx_log_pgm_frame_8u_p1(3, spare, {"ero_%s", settings.name});
  filters.dilate(spare, map, settings.dilate_gain);
  qz_lx_log_pgm_frame_8u_p1(3, map, {"dil_%s", settings.name});
  filters.smooth(map, spare);
  qz_lx_log_pgm_frame_8u_p1(3, spare, {"smooth_%s", settings.name});
  const auto weigh = [](int ghost, int trust) { return qz_lx_round_shift(ghost * trust, 8); };
  transform_plane(map, weigh, spare, reliability);
}

}  // namespace

qz_lx_algo_status qz_lx_deghost_maps(rgb_planes<const uint8_t> other,
                                     rgb_planes<const uint8_t> matched, plane<uint8_t> luma_map,
                                     plane<uint8_t> chroma_map,
                                     const qz_lx_deghost_params& params) {
  const ruk_size half = chroma_map.size();
  const owned_rgb_planes<uint8_t> small_other(half), small_matched(half), valid(half);
  const owned_rgb_planes<int16_t> differences(half);
  const plane_stack<uint8_t, 3> distances(half);  // of Y, U and V
  if (!small_other || !small_matched || !valid || !differences || !distances) {
    return QZ_LX_ALGO_NO_MEMORY;
  }

  for (int c = 0; c < 3; c++) {
    downscale_8u_p1(other[c], small_other[c]);
    downscale_8u_p1(matched[c], small_matched[c]);
    qz_lx_log_pgm_frame_8u_p1(3, small_other[c], {"ds1_%c", "RGB"[c]});
  }
  find_valid(small_other, small_matched, params, valid);
  for (int c = 0; c < 3; c++) {
    const auto difference = [](int m, int o, int mask) { return (m - o) * (mask & 1); };
    transform_plane(differences[c], difference, small_matched[c], small_other[c], valid[c]);
  }
  convert_to_yuv(differences, params.form);
  for (int c = 0; c < 3; c++) {
    const auto magnitude = [](int difference) { return std::min(std::abs(difference), 255); };
    transform_plane(distances[c], magnitude, differences[c]);
    qz_lx_log_pgm_frame_8u_p1(3, distances[c], {"diff_%c", "YUV"[c]});
  }
  const plane<uint8_t> luma = distances[0];
  transform_plane(chroma_map, std::ranges::max, distances[1], distances[2]);

  const plane<uint8_t> reliability = distances[1], spare = distances[2];
  if (params.reliability_map) {
    constexpr int gain = 22;  // in sixteenths
    ghost_filters_of(params.form).dilate5(valid.g, reliability, gain);
    qz_lx_log_pgm_frame_8u_p1(3, reliability, "excl_mask_G");
  } else {
    fill_plane(reliability, 255);
  }
  find_ghosts(luma, {"Y", params.luma_ramp, params.luma_erode_gain, params.luma_dilate_gain},
              params.form, reliability, spare);
  find_ghosts(chroma_map,
              {"UV", params.chroma_ramp, params.chroma_erode_gain, params.chroma_dilate_gain},
              params.form, reliability, spare);
  upscale_8u_p1(luma, luma_map);
  qz_lx_log_pgm_frame_8u_p1(3, luma, "ghost_excluded_Y");
  qz_lx_log_pgm_frame_8u_p1(3, chroma_map, "chroma_map");
  qz_lx_log_pgm_frame_8u_p1(3, luma_map, "luma_map");
  return QZ_LX_ALGO_OK;
}
