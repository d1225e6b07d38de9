// The story of a frame in version 1: measure, align, warp, deghost, fuse the luma, blend the
// chroma.
//
// It is told almost wholly in the host's own buffers:
//
//                 dark frame     middle frame   bright frame
//   converted     input 0        input 1        input 2        planar from here on
//   aligned       a new frame    input 1        the output
//   deghosted     input 0        input 1        input 2        which frees the output
#include <bit>
#include <cmath>

#include "hdr/chroma_blend.h"
#include "hdr/deghost.h"
#include "hdr/fallback.h"
#include "hdr/irradiance.h"
#include "hdr/luma_blend.h"
#include "hdr/v1_alignment.h"
#include "platform/parallel.h"
#include "registration/frame_scaling.h"
#include "util/dumps.h"
#include "util/frame_convert.h"

namespace {

// The stages that have no name of their own in the log speak in this one.
constexpr log_source story = QZ_LX_HDR_CPU.as("compose_hdr_frame");

void dump_pictures(const hdr_frames& frames, const char* name) {
  for (int k = 0; k < hdr_frame_count; k++) {
    qz_lx_log_ppm_frame(frames[k], {"%s_%02d", name, k + 1});
  }
}

void dump_planar(const qz_frame& frame, const char* name, int number) {
  qz_lx_log_qz_frame(1, {&frame, 1}, {"%s_%02d", name, number});
}

// The state of one burst, for a single call of run(), since the stages convert and overwrite the
// buffers they work in. fall_back() is for after a run that failed, at whatever stage. It keeps
// references to the configuration, the inputs and the output, which must outlive it.
class composition {
 public:
  composition(const qz_lx_hdr_config& config, const hdr_frames& inputs,
              const hdr_frames& post_views, qz_frame& output)
      : config(config), inputs(inputs), frames(inputs), post_views(post_views), output(output) {}

  ruk_status run(const qz_frame* irradiance);
  void fall_back();

 private:
  ruk_status cut_to_output();
  ruk_status convert();
  ruk_status warp();
  void dump_alignment() const;
  ruk_status deghost();
  std::array<ruk_rect, 2> common_parts(int i) const;
  ruk_status qz_lx_hdr_deghost_host(int pair, const rgb_histograms& of_reference,
                                    ruk_rect common_part) const;
  ruk_status qz_lx_hdr_lumaproc_host() const;
  ruk_status qz_lx_hdr_chroma_host() const;
  ruk_status qz_lx_hdr_irradiance_host(const qz_frame& irradiance) const;
  void finish() const;

  const qz_lx_hdr_config& config;
  const hdr_frames& inputs;
  hdr_frames frames;  // the inputs or their centres, in the format that their bytes have by now
  // A copy, because warp() replaces the entry of a frame that is left out, and the caller still
  // needs its own.
  hdr_frames post_views;
  // Initialised from post_views, so it has to stay declared below it.
  const ruk_rect measured = inside_black_edges(post_views);
  // Only describes planes that others own: aligned_dark, the reference and the output.
  hdr_frames aligned = {};
  qz_frame& output;

  exposure_pairs pairs = {};
  // An entry of `frames` points into these where one is set, so they must live as long as the
  // stages run.
  owned_frame centres[hdr_frame_count];  // of inputs that are larger than the output
  owned_frame aligned_dark;
  owned_array<uint8_t> spare_rows;  // one for each frame that is converted in place
};

ruk_status composition::run(const qz_frame* irradiance) {
  stopwatch watch;
  exposure_histograms histograms;
  LX_CHECK(measure_exposures(post_views, measured, histograms), rukStsErr, story,
           "Error while computing statistics");
  watch.lap("Statistics", 0);
  if (wanted(hdr_dump_histograms)) qz_lx_log_histogram(histograms);

  if (const ruk_status failure = cut_to_output()) return failure;
  // The pairs must be set up before motions are estimated, which reads the search depth and the
  // histograms of each.
  pair_exposures({output.width, output.height}, histograms, pairs);
  watch.lap("InitInOut", 1);
  // The dump has to come before convert(). That splits the chroma within these same buffers, while
  // `inputs` goes on naming the old format.
  if (wanted(hdr_dump_inputs)) dump_pictures(inputs, "input");
  if (wanted(hdr_dump_input_post_views)) dump_pictures(post_views, "input_pv");

  LX_CHECK(estimate_motions(frames, pairs) == rukStsNoErr, rukStsErr, story,
           "Error building target multiresoultion pyramid");
  watch.lap("Multires+alignment", 2);

  if (const ruk_status failure = convert()) return failure;
  if (const ruk_status failure = warp()) return failure;
  watch.lap("Warping", 3);
  dump_alignment();

  if (const ruk_status failure = deghost()) return failure;
  watch.lap("Deghosting", 4);
  for (int i = 0; i < hdr_pair_count && wanted(hdr_dump_deghosted); i++) {
    dump_planar(frames[other_frames[i]], "deghost", i + 1);
  }

  // The fused luma must be in the output before the chroma is blended, as the blend reads it from
  // there.
  LX_CHECK_KIT(qz_lx_hdr_lumaproc_host(), story);
  watch.lap("Lumaproc", 5);
  if (wanted(hdr_dump_fused_luma)) qz_lx_log_pgm_frame_8u_p1(1, luma_of(output), "lumaproc");

  LX_CHECK_KIT(qz_lx_hdr_chroma_host(), story);
  watch.lap("Chromaproc", 6);

  if (irradiance) {
    if (const ruk_status failure = qz_lx_hdr_irradiance_host(*irradiance)) return failure;
    watch.lap("Irradiance map", 7);
  }
  // Until here the stages have treated the output as planar, though its own format never said so.
  // The conversion of the inputs is long over, so the first spare row is free for this.
  merge_chroma_in_place(output, spare_rows.get());
  finish();
  return rukStsNoErr;
}

// An input that already has the size of the output gets no buffer, and its entry in `frames` keeps
// pointing to the host's bytes. A centre is a copy, so later stages leave the input behind it
// alone.
ruk_status composition::cut_to_output() {
  for (int k = 0; k < hdr_frame_count; k++) {
    if (have_one_size(inputs[k], output)) continue;
    centres[k].reset(qz_alloc_frame(output.width, output.height, qz_frame_format_nv12));
    LX_CHECK(centres[k], rukStsNoMemErr, story, "Out of memory");
    frames[k] = *centres[k];
    copy_centre(inputs[k], frames[k]);
  }
  return rukStsNoErr;
}

ruk_status composition::convert() {
  // The frames are split at the same time, so each needs a row of its own: at a width of 4000,
  // that of frame 2 starts at byte 8000.
  spare_rows = new_array<uint8_t>(int64_t(hdr_frame_count) * output.width);
  LX_CHECK(spare_rows, rukStsErr, story, "Frame conversion failed");
  platform::parallel_each(hdr_frame_count, [&](int k) {
    // The format changes only with the bytes. fall_back() compares it with that of the input to
    // learn whether the chroma has been split.
    split_chroma_in_place(frames[k], &spare_rows[k * output.width]);
    frames[k] = as_planar(frames[k]);
  });
  return rukStsNoErr;
}

// The reference stands in for a frame that has moved too far, or that has no motion.
ruk_status composition::warp() {
  aligned_dark.reset(qz_alloc_frame(output.width, output.height, qz_frame_format_yuv420));
  LX_CHECK(aligned_dark, rukStsNoMemErr, story, "Out of memory");
  // Deghosting reads an aligned frame and writes into the input it came from, so a warp needs
  // another place for its result. The output can serve for one of them, as nothing is fused into
  // it before deghosting is over.
  aligned = {*aligned_dark, frames[hdr_reference], as_planar(output)};
  for (exposure_pair& pair : pairs) {
    // The flag may be set already, by the estimation, and must stay so.
    pair.left_out |= qz_lx_motion_exceeds_margins(output.width, output.height, pair.motion);
  }
  shared_status status;
  platform::parallel_each(hdr_pair_count, [&](int i) {
    const int k = other_frames[i];
    if (pairs[i].left_out) return;
    status.report(
        warp_onto_reference(planes_of(frames[k]), pairs[i].motion, planes_of(aligned[k])));
  });
  LX_CHECK_KIT(status.get(), story);

  for (int i = 0; i < hdr_pair_count; i++) {
    const int k = other_frames[i];
    if (!pairs[i].left_out) continue;
    LX_LOG(ERROR, story, "%30s: Camera shake too large to register frame %d\n", story.function, k);
    // The post-view has to be replaced along with the picture. Deghosting matches levels by the
    // histograms of the post-views, and those of the left-out frame would not fit the picture that
    // now stands in for it.
    aligned[k] = aligned[hdr_reference];
    post_views[k] = post_views[hdr_reference];
  }
  // One frame besides the reference is enough to go on. With none, the error leads to fall_back().
  LX_CHECK(!pairs[0].left_out || !pairs[1].left_out, rukStsErr, story,
           "Camera shake too large for descent HDR composition");
  return rukStsNoErr;
}

void composition::dump_alignment() const {
  for (int k = 0; k < hdr_frame_count && wanted(hdr_dump_aligned); k++) {
    dump_planar(aligned[k], "input_aligned", k + 1);
  }
  if (!wanted(hdr_dump_motions)) return;
  double numbers[9 * hdr_frame_count];
  const qz_lx_motion motions[] = {pairs[0].motion, {}, pairs[1].motion};
  // Nine numbers for each frame, in the order of the frames: the reference, in the middle, has a
  // default motion at 9 to 17.
  for (int k = 0; k < hdr_frame_count; k++) std::ranges::copy(motions[k].m, numbers + 9 * k);
  qz_lx_log_warp_params(numbers);
}

ruk_status composition::deghost() {
  // The histogram of the reference is taken anew for each pair, because the part it has in common
  // with the other frame depends on the motion of that pair.
  for (int i = 0; i < hdr_pair_count; i++) {
    const auto [here, there] = common_parts(i);
    rgb_histograms of_reference;
    LX_CHECK(
        qz_lx_calc_deghost_rgb_cdf_qz(post_views[hdr_reference], here, of_reference) == rukStsNoErr,
        rukStsErr, QZ_LX_HDR_CPU.as("qz_lx_hdr_deghost_host"),
        "Error calculating soruce histogram for deghosting");
    LX_CHECK_KIT(qz_lx_hdr_deghost_host(i, of_reference, there), story);
  }
  // From here on aligned[0] may point to freed memory. Later stages read the deghosted pictures in
  // `frames`.
  aligned_dark.reset();
  return rukStsNoErr;
}

// The parts of the post-views of the reference and of the other frame that show the same. What one
// shows alone would spoil the match of their levels.
std::array<ruk_rect, 2> composition::common_parts(int i) const {
  const exposure_pair& pair = pairs[i];
  const auto [width, height] = luma_of(post_views[hdr_reference]).size();
  const qz_frame& whole = inputs[hdr_reference];  // which may be larger than the output
  // A left-out frame has the post-view of the reference by now, so its motion must not shift
  // anything.
  const qz_lx_motion motion = pair.left_out ? qz_lx_motion() : pair.motion;
  // Only the shift of the centre counts; what a rotation or a change of scale does elsewhere is
  // ignored.
  const position centre = {output.width / 2.0, output.height / 2.0}, moved = motion.map(centre);
  // Shifts are turned from pixels of the input into pixels of the post-view and rounded to even
  // numbers. For an input 4000 wide and a post-view of 1000, a shift of 40 gives 2 * lround(5) =
  // 10.
  const int right = 2 * std::lround((moved.x - centre.x) / whole.width * width / 2);
  const int down = 2 * std::lround((moved.y - centre.y) / whole.height * height / 2);
  const auto seen_by_both = [&](int left, int top) -> ruk_rect {
    return {measured.x + std::max(left, 0), measured.y + std::max(top, 0),
            measured.width - std::abs(left), measured.height - std::abs(top)};
  };
  // The two rectangles have one size and opposite offsets. With right = 10 and down = -6, that of
  // the reference starts 6 rows lower and that of the other frame 10 columns further right, and
  // both lose 10 columns and 6 rows.
  return {seen_by_both(-right, -down), seen_by_both(right, down)};
}

ruk_status composition::qz_lx_hdr_deghost_host(int pair, const rgb_histograms& of_reference,
                                               ruk_rect common_part) const {
  const int k = other_frames[pair];
  rgb_histograms of_other;
  LX_CHECK(qz_lx_calc_deghost_rgb_cdf_qz(post_views[k], common_part, of_other) == rukStsNoErr,
           rukStsErr, QZ_LX_HDR_CPU, "Error calculating deghosting target histogram");
  const qz_lx_deghost_params params =
      qz_lx_init_deghost_params(config.deghost_configs[pair], of_reference, of_other);
  // The arguments are the reference, the aligned frame and the place for the result. That place is
  // the converted input itself, whose picture is no longer needed once its warped copy exists.
  const ruk_status status = qz_lx_deghost_host(planes_of(frames[hdr_reference]),
                                               planes_of(aligned[k]), planes_of(frames[k]), params);
  LX_CHECK(status == rukStsNoErr, rukStsErr, QZ_LX_HDR_CPU, "Error in deghosting");
  return rukStsNoErr;
}

ruk_status composition::qz_lx_hdr_lumaproc_host() const {
  qz_lx_luma_weights weights;
  LX_CHECK(qz_lx_weights_init(weights, hdr_frame_count, config.luma) == QZ_LX_ALGO_OK, rukStsErr,
           QZ_LX_HDR_CPU, "Error while computing lumaproc weights");
  // The shorter side of the top level has 3 to 5 pixels.
  const int levels = std::bit_width(unsigned(std::min(output.width, output.height))) - 2;
  // For a shorter side of 3000, which takes 12 bits, there are 10 levels. The luma of the output,
  // which is written here, may have held an aligned frame until deghosting was done with it.
  const ruk_status status = qz_lx_luma_processing_host(
      {luma_of(frames[0]), luma_of(frames[1]), luma_of(frames[2])}, luma_of(output),
      {levels, config.sharpening_levels, config.sharpness, uint8_t(config.luma.shadows_knee_high)},
      weights);
  LX_CHECK(status == rukStsNoErr, rukStsErr, QZ_LX_HDR_CPU, "Error in luma processing");
  return rukStsNoErr;
}

ruk_status composition::qz_lx_hdr_chroma_host() const {
  qz_lx_chroma_segment segments[hdr_pair_count];
  qz_lx_chroma_stages_to_segments(config.chroma_stages, segments);
  // A missing or unusable table from the host is no failure: the curve of BT.709 takes its place,
  // and the log names this method.
  const tone_luts tone =
      build_tone_luts(config.gamma_table, config.gamma_count, QZ_LX_HDR_CPU.as(__func__));
  LX_CHECK(qz_lx_chroma_blend_host(frames, luma_of(output), as_planar(output), segments,
                                   tone.forward) == 0,
           rukStsErr, QZ_LX_HDR_CPU, "Error in chroma blending");
  return rukStsNoErr;
}

ruk_status composition::qz_lx_hdr_irradiance_host(const qz_frame& irradiance) const {
  const tone_luts tone =
      build_tone_luts(config.gamma_table, config.gamma_count, QZ_LX_HDR_CPU.as(__func__));
  // Takes the inverse table where the chroma blend takes the forward one, and the same deghosted
  // frames. Its status is passed on as it is, whereas most other stages turn theirs into
  // rukStsErr.
  const ruk_status status = qz_lx_irradiance_map_creation(frames, irradiance, config.chroma_stages,
                                                          tone.inverse, chroma_mode::processor);
  LX_CHECK(status == rukStsNoErr, status, QZ_LX_HDR_CPU, "Error in irradiance map creation");
  return rukStsNoErr;
}

void composition::finish() const {
  // A shorter table has not been used for the blend, so it is not dumped either.
  if (wanted(hdr_dump_gamma) && config.gamma_count >= linear_levels) {
    qz_lx_log_gamma({config.gamma_table, config.gamma_count});
  }
  if (wanted(hdr_dump_output)) qz_lx_log_ppm_frame(output, "output_lx");
  LX_LOG(INFO, story, "HDR done!");
}

void composition::fall_back() {
  LX_LOG(INFO, story, "HDR fallback!");
  const qz_frame& reference = inputs[hdr_reference];
  const bool is_planar = frames[hdr_reference].format != reference.format;
  // The input itself has been split only if no centre was cut from it; otherwise the split bytes
  // are those of the centre, and the input is still as the host gave it. A changed format also
  // means that convert() has allocated the spare rows.
  if (is_planar && !centres[hdr_reference]) merge_chroma_in_place(reference, spare_rows.get());
  // Replaces whatever the stages have left in the output, be it an aligned frame or a
  // half-finished blend. This relies on the stages leaving the picture of the reference intact.
  copy_reference(reference, output);
}

ruk_status compose_hdr_frame(const qz_lx_hdr_config& config, const hdr_frames& inputs,
                             const hdr_frames& post_views, qz_frame& output,
                             const qz_frame* irradiance) {
  composition burst(config, inputs, post_views, output);
  const ruk_status status = burst.run(irradiance);
  // The status stays that of the failure, so the caller learns of it although the output then
  // holds the reference.
  if (status != rukStsNoErr) burst.fall_back();
  return status;
}

qz_lx_err hdr_compose(qz_lx_hdr_instance& instance, qz_frame& output, const qz_frame& output_pv,
                      const qz_frame* irradiance, const hdr_frames& inputs,
                      const hdr_frames& input_pvs) {
  stamp_diagnostics();
  stopwatch whole, part;
  const bool composed =
      compose_hdr_frame(instance.config, inputs, input_pvs, output, irradiance) == rukStsNoErr;
  if (!composed) LX_LOG(ERROR, QZ_LX_HDR_CPU, "Error in hdr processing");
  part.lap("compose_hdr_frame", 1);

  // Scaled from the output even after a failure, when that holds the reference, so that the
  // post-view shows the same picture.
  const bool scaled = qz_lx_scale_qz_frame(&output, &output_pv, qz_lx_scale_interp_bilinear) == 0;
  // The copy is tried only if scaling has failed. It gives the host some post-view, but the call
  // still returns an error.
  LX_CHECK(scaled || qz_copy_frame(&input_pvs[0], &output_pv) == 0, QZ_LX_ERR_INTERNAL,
           QZ_LX_HDR_CPU, "Failed to copy pv frame.");
  if (wanted(hdr_dump_output_post_view)) qz_lx_log_ppm_frame(output_pv, "Postview");
  part.lap("Postview", 2);
  whole.lap("hdr_compose", 0);
  return composed && scaled ? QZ_LX_ERR_NONE : QZ_LX_ERR_INTERNAL;
}

// Nothing of this version outlives a call but its configuration.
constexpr qz_lx_hdr_version_ops operations = {
    .init = [](qz_lx_hdr_instance&, qz_lx_context*, int, int, int) { return QZ_LX_ERR_NONE; },
    .init_config = qz_lx_hdr_init_config_v2,
    .uninit = [](qz_lx_hdr_instance&) { return QZ_LX_ERR_NONE; },
    .uninit_config = qz_lx_hdr_uninit_config_v2,
    .compose = hdr_compose,
};

}  // namespace

// The table is a constant that lives as long as the program, so callers may keep the pointer and
// must not free it.
const qz_lx_hdr_version_ops* qz_lx_hdr_cpu_get_ops() { return &operations; }
