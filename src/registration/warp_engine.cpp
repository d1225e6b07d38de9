// The reference warp: from NV12 to planes, through one of two warps, and back.
#include "registration/warp_engine.h"

#include "base/trace.h"
#include "registration/frame_border.h"
#include "registration/gdc_warp.h"
#include "registration/plane_warp.h"
#include "registration/warp_coords.h"
#include "util/frame_convert.h"
#include "util/owned_plane.h"

namespace {

// All steps of a start speak in its name, but for the two warps.
constexpr log_source start = QZ_LX_WARP_ENGINE_REF.as("process_start");
constexpr log_source warping = QZ_LX_WARP_ENGINE_REF.as("qz_lx_warp_ref");
constexpr int mask_radius = 8;

// The four pointers are borrowed, so the context, the frames and the motion must outlive the
// engine. The margins and the descriptor come from init, and a start rewrites the nodes and
// extents behind `descr` in place, although it takes the engine as const. Two starts of one engine
// must therefore not overlap.
struct warp_engine : qz_lx_engine {
  static constexpr engine_texts texts = {QZ_LX_WARP_ENGINE_REF,
                                         "Failed to start warping processing",
                                         "Failed while waiting warping processing"};
  const qz_lx_context* ctx;
  const qz_frame* input;
  const qz_frame* output;
  const qz_lx_motion* motion;
  qz_lx_warp_config config;
  warp_margins margins = {};
  owned_warp_descr descr = {};  // there while the engine is initialised
};

qz_lx_err init(warp_engine* engine) {
  LX_CHECK(engine, QZ_LX_ERR_BAD_ARGUMENT, QZ_LX_WARP_ENGINE_REF,
           "Pointer to engine instance is NULL.");
  LX_CHECK(engine->input, QZ_LX_ERR_BAD_ARGUMENT, QZ_LX_WARP_ENGINE_REF, "Input frame is NULL.");
  LX_CHECK(engine->ctx, QZ_LX_ERR_BAD_ARGUMENT, QZ_LX_WARP_ENGINE_REF, "LX context is null.");
  const qz_frame& input = *engine->input;
  engine->margins = qz_lx_warp_margins(input.width, input.height);
  // The margins and the tables are both sized by the input as it is now. A start passes these
  // margins on together with the input's size of that moment, and the node calculation refuses a
  // pair that does not match.
  engine->descr = qz_lx_warp_descr_alloc(engine->ctx, input.width, input.height);
  LX_CHECK(engine->descr, QZ_LX_ERR_NO_MEMORY, QZ_LX_WARP_ENGINE_REF, "Out of memory.");
  return QZ_LX_ERR_NONE;
}

qz_lx_err uninit(warp_engine* engine) {
  LX_CHECK(engine, QZ_LX_ERR_NONE, QZ_LX_WARP_ENGINE_REF, "Pointer to engine instance is NULL.");
  // Dropping the descriptor is also what marks the engine as uninitialised: process_start refuses
  // to run on a null one.
  engine->descr = nullptr;
  return QZ_LX_ERR_NONE;
}

// Serves both ways, NV12 to planes before a warp and planes to NV12 after it, and also the plain
// copy for an identity motion. Unequal sizes are an internal error.
qz_lx_err convert(const qz_frame& from, const qz_frame& to) {
  if (!have_one_size(from, to)) return QZ_LX_ERR_INTERNAL;
  return convert_nv12_to_yuv420(&from, &to) == 0 ? QZ_LX_ERR_NONE : QZ_LX_ERR_INTERNAL;
}

// Works from the motion and the configured model directly; the node tables play no part in it.
bool warp_by_motion(const warp_engine& engine, const qz_frame& source, const qz_frame& warped) {
  LX_TRACE(warping);
  return qz_lx_warp_host(source, engine.config.warp_model, *engine.motion, warped) == rukStsNoErr;
}

bool warp_by_nodes(const warp_engine& engine, const qz_frame& source, const qz_frame& warped) {
  LX_TRACE(warping);
  owned_frame padded;
  const ruk_status status = qz_frame_yuv420_copy_with_border(source, padded, gdc_border_replicated);
  LX_CHECK(status == rukStsNoErr, false, warping, "Copy frame failed.");
  const yuv_planes from = planes_of(*padded);
  const yuv_planes to = planes_of(warped);
  int failed = 0;
  // Channel 0 is luma and the other two are chroma, which the last argument tells the warp. A
  // failure does not end the loop: the results are gathered, and one nonzero result fails the
  // whole warp.
  for (int channel = 0; channel < 3; channel++) {
    failed |= warp_block_gdc_v1(from[channel], to[channel], *engine.descr, channel > 0);
  }
  return !failed;
}

qz_lx_err warp_with_repeated_border(const warp_engine& engine, const qz_frame& source,
                                    const qz_frame& warped) {
  LX_CHECK(warp_by_nodes(engine, source, warped), QZ_LX_ERR_INTERNAL, start,
           "Referent warping failed.");
  return QZ_LX_ERR_NONE;
}

// The order of steps matters: the border is preprocessed before the warp reads the source, and the
// mask is made from the luma that the warp has written. The extents are those that the node
// calculation of this same start left in the descriptor.
qz_lx_err warp_with_blended_border(const warp_engine& engine, const qz_frame& source,
                                   const qz_frame& warped) {
  const owned_plane<uint8_t> mask(source.width, source.height);
  LX_CHECK(mask, QZ_LX_ERR_NO_MEMORY, start, "Failed to allocate mask frame.");
  const ruk_point margin = engine.margins.margin;
  LX_CHECK(qz_lx_preproc_frame_border(source, margin) == rukStsNoErr, QZ_LX_ERR_INTERNAL, start,
           "Preprocessing of the frame border failed.");
  LX_CHECK(warp_by_motion(engine, source, warped), QZ_LX_ERR_INTERNAL, start,
           "Referent warping failed.");

  qz_lx_border_create_mask(luma_of(warped), mask, margin);
  const qz_lx_warp_descr& descr = *engine.descr;
  // In pixels, by side. A side whose source reaches 5 pixels outside has (5 + 12) & ~1 = 16, and
  // one whose source stays inside has 10.
  const border_depths extents = {descr.extent_top, descr.extent_bottom, descr.extent_left,
                                 descr.extent_right};
  const ruk_status status =
      qz_lx_border_process(planes_of(warped), planes_of(source), mask, extents, mask_radius);
  LX_CHECK(status == rukStsNoErr, QZ_LX_ERR_INTERNAL, start, "Failed to process border.");
  return QZ_LX_ERR_NONE;
}

// Works in two frames of its own and touches the output only in the last conversion. This is why
// input and output may be the same frame, and why a failed warp leaves the output as it was.
qz_lx_err warp_into_output(const warp_engine& engine) {
  const auto [width, height] = luma_of(*engine.input).size();
  const owned_frame source(qz_alloc_frame(width, height, qz_frame_format_yuv420));
  const owned_frame warped(qz_alloc_frame(width, height, qz_frame_format_yuv420));
  LX_CHECK(source && warped, QZ_LX_ERR_NO_MEMORY, start, "Failed to allocate YUV420 frame.");
  if (const qz_lx_err status = convert(*engine.input, *source)) return status;

  const bool blends = engine.config.border_mode == warp_border_blended;
  const auto warp = blends ? warp_with_blended_border : warp_with_repeated_border;
  if (const qz_lx_err status = warp(engine, *source, *warped)) return status;
  return convert(*warped, *engine.output);
}

qz_lx_err process_start(const warp_engine* engine) {
  LX_CHECK(engine, QZ_LX_ERR_BAD_ARGUMENT, start, "Pointer to engine instance is NULL");
  LX_CHECK(engine->input && engine->output && engine->motion, QZ_LX_ERR_BAD_ARGUMENT, start,
           "Input frame is NULL.");
  LX_CHECK(engine->descr, QZ_LX_ERR_INTERNAL, start, "Engine isn't initialized.");
  const qz_frame& input = *engine->input;
  // Tested before the nodes are computed, so an identity motion is never refused for its nodes.
  // With shared pixels there is nothing to do at all.
  if (qz_lx_motion_is_identity(*engine->motion)) {
    return input.data == engine->output->data ? QZ_LX_ERR_NONE : convert(input, *engine->output);
  }

  const int variant = qz_lx_warp_fw_variant(engine->ctx->acc, engine->config.variant_mode);
  // Needed for both borders: one warp reads the nodes, the other only the extents, but either way
  // a motion that the unit could not take is refused. A pure shift spans 32 rows per cell, so its
  // channel height is 32 + 2 = 34; a cell that spans 47 rows gives 49, which is over the limit of
  // 48.
  const int refused = qz_lx_calc_warp_coords(*engine->descr, {input.width, input.height},
                                             engine->margins, *engine->motion, variant);
  LX_CHECK(!refused, QZ_LX_ERR_INTERNAL, start, "Warping coordinates calculation failed.");
  return warp_into_output(*engine);
}

qz_lx_err qz_lx_warp_ref(warp_engine* engine) {
  const qz_lx_err status = process_start(engine);
  LX_CHECK(status == QZ_LX_ERR_NONE, status, start, "Failed to compute warping output.");
  return QZ_LX_ERR_NONE;
}

}  // namespace

owned_engine qz_lx_warp_create_ref(const qz_lx_context* ctx, const qz_frame* input,
                                   const qz_frame* output, const qz_lx_motion* motion,
                                   qz_lx_warp_config config) {
  constexpr qz_lx_engine_ops ops = {
      .init = slot<init>, .uninit = slot<uninit>, .process_start = slot<qz_lx_warp_ref>};
  // The arguments follow the order of the fields in `warp_engine`; margins and descriptor stay
  // empty until init. The pointers are tested later: context and input by init, and input, output
  // and motion by each start.
  return create_engine<warp_engine>(__func__, ops, ctx, input, output, motion, config);
}
