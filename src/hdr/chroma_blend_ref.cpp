// The colours of every frame, in linear light, are brought to the fused luminance and mixed. Each
// step is a pass over planes, and the planes are strips of the picture that stay in the cache.
#include "hdr/chroma_blend_ref.h"

#include "hdr/chroma_blend.h"
#include "util/color_planes.h"
#include "util/dumps.h"
#include "util/frame.h"
#include "util/owned_plane.h"
#include "util/plane_ops.h"

namespace {

constexpr int picture_dumps = 2, channel_dumps = 3;  // their levels
constexpr int dump_shift = 2;                        // from linear values to 8 bits
constexpr const char* channel_names[] = {"R", "G", "B"};

constexpr int gain_bits = 7;  // of fraction
constexpr int32_t brightest = linear_levels - 1;

// `name` takes the letters of the channels and the number of the frame.
void dump(rgb_planes<const uint16_t> image, const char* name, int k) {
  for (int c = 0; c < 3; c++) {
    qz_lx_log_pgm_frame_16u_p1(channel_dumps, image[c], dump_shift, {name, channel_names[c], k});
  }
  qz_lx_log_ppm_frame_16u_p3(picture_dumps, image, dump_shift, {name, "RGB", k});
}

// By the weights of BT.709.
void chr_calc_luminance_isp(rgb_planes<const uint16_t> colour, plane<uint16_t> luminance) {
  const auto weighted = [](int32_t r, int32_t g, int32_t b) {
    return qz_lx_round_shift(1742 * r + 5859 * g + 591 * b, 13);
  };
  transform_plane(luminance, weighted, colour.r, colour.g, colour.b);
}

// wanted / own, with the bits that the firmware has of it: fewer where `own` is very dark.
void divide(plane<const uint16_t> wanted, plane<const uint16_t> own,
            const reciprocal_lut& reciprocals, plane<int32_t> gains) {
  const auto quotient = [&](int32_t dividend, int32_t divisor) {
    const int32_t gain = qz_lx_round_shift(dividend * reciprocals[divisor], 11);
    return gain << (gain_bits - quotient_bits(divisor));
  };
  transform_plane(gains, quotient, wanted, own);
}

void qz_lx_chroma_normalize_plane(plane<uint16_t> channel, plane<const int32_t> gains) {
  const auto scale = [](int32_t value, int32_t gain) {
    return std::min(qz_lx_round_shift(value * gain, gain_bits), brightest);
  };
  transform_plane(channel, scale, channel, gains);
}

// What one worker needs for strips up to a size.
struct work_planes {
  explicit work_planes(ruk_size size)
      : mix(size), colour(size), wanted(size), own(size), gains(size), weights(size) {}
  explicit operator bool() const { return mix && colour && wanted && own && gains && weights; }

  owned_rgb_planes<uint16_t> mix, colour;  // of the frames so far, and of the next
  owned_plane<uint16_t> wanted, own;       // the fused luminance, and that of a frame
  owned_plane<int32_t> gains;
  owned_plane<uint8_t> weights;
};

struct burst {
  std::span<const qz_frame> frames;
  plane<const uint8_t> luma;
  const qz_lx_chroma_segment* segments;
  const tone_luts& tone;
  const reciprocal_lut reciprocals = qz_lx_hdr_reciprocal_lut();

  ruk_status blend_strip(ruk_rect strip, const work_planes& work, rgb_planes<uint8_t> codes) const;
};

// `codes` holds the strip of each frame in turn, and at last that of the result.
ruk_status burst::blend_strip(ruk_rect strip, const work_planes& work,
                              rgb_planes<uint8_t> codes) const {
  const ruk_rect used = {0, 0, strip.width, strip.height};
  const rgb_planes<uint16_t> mix = work.mix.region(used);
  linearise(luma.region(strip), tone.inverse, work.wanted.region(used));
  qz_lx_log_pgm_frame_8u_p1(channel_dumps, luma, "luma_8u_p1");
  qz_lx_log_pgm_frame_16u_p1(channel_dumps, work.wanted, dump_shift, "hdr_luminance");

  for (int k = 0; k < int(frames.size()); k++) {
    const rgb_planes<uint16_t> colour = k == 0 ? mix : work.colour.region(used);
    if (qz_lx_yuv420_to_rgb(planes_of(frames[k]).region(strip), codes)) return rukStsErr;
    for (int c = 0; c < 3; c++) linearise(codes[c], tone.inverse, colour[c]);
    dump(colour, "lin_%s_frm%d", k);

    chr_calc_luminance_isp(colour, work.own.region(used));
    divide(work.wanted, work.own, reciprocals, work.gains.region(used));
    for (int c = 0; c < 3; c++) qz_lx_chroma_normalize_plane(colour[c], work.gains);
    dump(colour, "norm_%s_frm%d", k);
    if (k == 0) continue;

    weigh(codes, ramp_weights(segments[k - 1]), work.weights.region(used));
    qz_lx_log_pgm_frame_8u_p1(picture_dumps, work.weights, {"chroma_mask_%d", k});
    for (int c = 0; c < 3; c++) qz_lx_chroma_alpha_blend(colour[c], mix[c], work.weights, mix[c]);
    dump(mix, "blend_%s_%d", k);
  }

  const auto encode = [&](int32_t value) { return tone.forward[std::min(value, brightest)]; };
  for (int c = 0; c < 3; c++) {
    transform_plane(codes[c], encode, mix[c]);
    qz_lx_log_pgm_frame_8u_p1(channel_dumps, codes[c], {"gamma_%s", channel_names[c]});
  }
  qz_lx_log_ppm_frame_8u_p3(picture_dumps, codes, "gamma_RGB");
  return rukStsNoErr;
}

// Strips begin where a row of chroma does, and the last takes in what is left. For dumps the whole
// picture is one strip.
ruk_status blend_strips(const burst& burst, rgb_planes<uint8_t> codes) {
  const int width = codes.r.width, height = codes.r.height;
  const int rows = 2 * std::max(heavy_work / 2 / width, 1);
  const int count = qz_lx_log_get_frame_level() >= picture_dumps ? 1 : std::max(height / rows, 1);
  const ruk_size last = {width, height - (count - 1) * rows};
  shared_status status;
  const auto make = [&] { return work_planes(last); };
  const auto blend = [&](const work_planes& work, int i) {
    const ruk_rect strip = {0, i * rows, width, i == count - 1 ? last.height : rows};
    status.report(burst.blend_strip(strip, work, codes.region(strip)));
  };
  return platform::all_or_none(count, make, blend) ? status.get() : rukStsMemAllocErr;
}

ruk_status chroma_blend(const burst& burst, yuv_planes<uint8_t> output) {
  const owned_rgb_planes<uint8_t> codes(burst.luma.size());
  const ruk_status status = codes ? blend_strips(burst, codes) : rukStsMemAllocErr;
  LX_CHECK(status != rukStsMemAllocErr, status, QZ_LX_CHROMA, "Allocation failed.");
  LX_CHECK(status == rukStsNoErr, rukStsErr, QZ_LX_CHROMA, "yuv420 to rgb conversion failed.");
  return qz_lx_rgb_to_yuv420(codes, output) == QZ_LX_ALGO_OK ? rukStsNoErr : rukStsErr;
}

}  // namespace

int qz_lx_chroma_blend(std::span<const qz_frame> frames, plane<const uint8_t> luma,
                       const qz_frame& output, const qz_lx_chroma_segment* segments,
                       const tone_luts& tone, chroma_mode mode) {
  const auto has_planes = [](const qz_frame& frame) { return bool(qz_frame_get_planes(frame)); };
  LX_CHECK(std::ranges::all_of(frames, has_planes) && has_planes(output), -1, QZ_LX_CHROMA,
           "Extraction of planes failed.");
  if (mode == chroma_mode::processor) {
    copy_plane(luma, luma_of(output));
    return qz_lx_chroma_blend_host(frames, luma, output, segments, tone.forward);
  }
  LX_CHECK_KIT(chroma_blend({frames, luma, segments, tone}, planes_of(output)), QZ_LX_CHROMA);
  return 0;
}
