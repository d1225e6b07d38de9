// Gathers what the pixel loop needs, and turns each ramp and the tone curve into tables.
#include "hdr/chroma_blend.h"

#include <bit>
#include <cmath>

#include "hdr/chroma_blend_loops.h"
#include "hdr/shoulder.h"
#include "util/frame.h"
#include "util/plane_ops.h"

namespace {

// Unlike the firmware's ramp this one includes its end, and its slope is a whole number, rounded
// down.
uint8_t share_on(const qz_lx_chroma_segment& segment, int brightness) {
  const uint8_t start = segment.start, below = segment.weight_below;
  if (brightness < start) return below;
  if (brightness > uint8_t(segment.end)) return segment.weight_above;
  return std::clamp(below + (brightness - start) * (segment.slope >> segment.shift), 0, 255);
}

// The curve's linear values are too few for its steep start: between them it is straight. A code
// begins and ends half-way to its neighbours, and its light is that in the middle, with what the
// shoulder adds. Codes below the curve's first have none.
void tabulate_lights(const forward_lut& curve, int white, double shoulder, chroma_blend_job& job) {
  double start = 0;
  for (int code = 0, next = 1; code < 256; code++) {
    while (next < linear_levels && curve[next] <= code) next++;
    double end = 1;
    if (code < 255 && next < linear_levels) {
      const double back = (curve[next] - code - 0.5) / (curve[next] - curve[next - 1]);
      const double gain = light_gain(shoulder, (code + 0.5) / white);
      end = code < curve[0] ? 0 : (next - back) / (linear_levels - 1) * gain;
    }
    job.lights[code] = round_half_away(std::sqrt((start + end) / 2) * most_light);
    start = end;
  }
}

// Each entry leads to the code whose light is nearest.
void tabulate_codes(chroma_blend_job& job) {
  const auto light_at = [](int entry) {
    const int middle = (2 * (first_entry + entry) + 1) << (entry_shift - 1);
    return std::bit_cast<float>(middle) - light_offset;
  };
  for (int code = 0, entry = 0; entry < light_entries; entry++) {
    while (code < 255 && 2 * light_at(entry) > job.lights[code] + job.lights[code + 1]) code++;
    job.codes[entry] = code;
  }
}

}  // namespace

int qz_lx_chroma_blend_host(std::span<const qz_frame> frames, plane<const uint8_t> luma,
                            const qz_frame& output, const qz_lx_chroma_segment* segments,
                            const forward_lut& curve) {
  const auto has_planes = [](const qz_frame& frame) { return bool(qz_frame_get_planes(frame)); };
  LX_CHECK(std::ranges::all_of(frames, has_planes) && has_planes(output), -1, QZ_LX_CHROMA,
           "Extraction of planes failed.");

  chroma_blend_job job = {};
  const int white = std::min<int>(curve.back(), 255);  // the segments are for a white of 255
  job.frame_count = int(frames.size());
  for (int i = 0; i < job.frame_count; i++) job.frames[i] = planes_of(frames[i]);
  for (int i = 0; i < job.frame_count - 1; i++) {
    for (int x = 0; x < 256; x++) {
      job.shares[i][x] = share_on(segments[i], std::min(x + 255 - white, 255));
    }
  }
  job.luma = luma;
  job.output = planes_of(output);
  tabulate_lights(curve, white, 0, job);
  if (job.frame_count > 1) {
    const double shoulder = find_shoulder(job.frames[0], job.frames[1], white, job.lights);
    if (shoulder > 0) tabulate_lights(curve, white, shoulder, job);
  }
  tabulate_codes(job);
  // No doubt at the light of the first code, and a whole one at that of the second.
  const auto doubt_between = [&](int from, int to) {
    const float rise = job.lights[to] - job.lights[from];
    return doubt_ramp{float(job.lights[from]), rise == 0 ? 0 : 1 / rise};
  };
  // Less lets noise tint what is black, more turns dim colours grey.
  job.black = job.lights[9];
  // A lower start turns lawns grey at night, a higher one sunlit woods as pale as in the bright
  // frame.
  job.dark = doubt_between(40, 9);
  // Half or twice the width hardly shows.
  job.glare = doubt_between(std::max(white - 15, 0), white);
  parallel_bands({2 * luma.width, luma.height / 2}, heavy_work,
                 [&](int first, int last) { qz_lx_chroma_blend_host_row(job, first, last); });
  return 0;
}
