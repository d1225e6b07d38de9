// Gathers what the pixel loop needs, and turns each ramp into a table.
#include "hdr/chroma_blend.h"

#include "hdr/chroma_blend_loops.h"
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

}  // namespace

int qz_lx_chroma_blend_host(std::span<const qz_frame> frames, plane<const uint8_t> luma,
                            const qz_frame& output, const qz_lx_chroma_segment* segments,
                            const tone_luts& tone) {
  const auto has_planes = [](const qz_frame& frame) { return bool(qz_frame_get_planes(frame)); };
  LX_CHECK(std::ranges::all_of(frames, has_planes) && has_planes(output), -1, QZ_LX_CHROMA,
           "Extraction of planes failed.");

  chroma_blend_job job = {};
  job.frame_count = int(frames.size());
  for (int i = 0; i < job.frame_count; i++) job.frames[i] = planes_of(frames[i]);
  for (int i = 0; i < job.frame_count - 1; i++) {
    for (int x = 0; x < 256; x++) job.shares[i][x] = share_on(segments[i], x);
  }
  job.luma = luma;
  job.output = planes_of(output);
  job.to_linear = tone.inverse.data();
  job.to_code = tone.forward.data();
  parallel_bands({2 * luma.width, luma.height / 2}, heavy_work,
                 [&](int first, int last) { qz_lx_chroma_blend_host_row(job, first, last); });
  return 0;
}
