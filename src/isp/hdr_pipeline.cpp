// How the pipeline of HDR version 2 is set up for a size.
#include "isp/hdr_pipeline.h"

#include "isp/unit_warp_engine.h"
#include "registration/warp_engine.h"

#define REQUIRE(condition, ...) LX_CHECK(condition, {}, QZ_LX_HDR_V2.as("hdr_init"), __VA_ARGS__)

namespace {

// The motion of a frame is judged as the unit would, and the reference replaces one that fails.
constexpr qz_lx_fallback_config fallback_config = {.mode = 1, .action = fallback_use_base};
constexpr qz_lx_warp_config warp_config = {warp_border_blended, QZ_LX_ME_PROJECTIVE,
                                           QZ_LX_TARGET_REF};

ruk_size room_of_a_pyramid(ruk_size size) {
  return pyramid_room(size, most_unit_levels, pyramid_layout::three_taps);
}

}  // namespace

std::unique_ptr<hdr_pipeline> hdr_pipeline::make(const qz_lx_context* ctx, ruk_size size,
                                                 int target) {
  REQUIRE(ctx, "LX context not set");
  std::unique_ptr pipeline = new_record<hdr_pipeline>();
  REQUIRE(pipeline, "Out of memory.");
  pipeline->ctx = ctx;
  pipeline->on_unit = target == QZ_LX_TARGET_QVE;
  pipeline->runners = pipeline->on_unit ? &hdr_firmware_runners : &hdr_processor_runners;
  pipeline->size = size;
  if (!pipeline->allocate_arguments() || !pipeline->allocate_frames()) return nullptr;
  REQUIRE(pipeline->fw_init_map_args_interm(), "Failed to map fw args.");
  if (!pipeline->lay_out_frames() || !pipeline->create_fallback_engines()) return nullptr;
  REQUIRE(pipeline->create_warp_engines(), "Invalid target.");
  return pipeline;
}

bool hdr_pipeline::allocate_arguments() {
  if (!on_unit || !ctx->acc) return true;
  REQUIRE(multires.args.allocate(*ctx), "Failed to allocate multires args.");
  REQUIRE(deghosting.args.allocate(*ctx), "Failed to allocate deghosting args.");
  REQUIRE(lumaproc.args.allocate(*ctx), "Failed to allocate lumaproc args.");
  REQUIRE(chromaproc.args.allocate(*ctx), "Failed to allocate chromaproc args.");
  return true;
}

bool hdr_pipeline::allocate_frames() {
  REQUIRE(size.width > 0 && size.height > 0 &&
              work[0].allocate(ctx, qz_lx_warp_margins(size.width, size.height).padded),
          "Out of memory.");
  const ruk_size room = room_of_a_pyramid(size);
  for (unit_frame& frame : std::span(work).subspan(1)) {
    REQUIRE(frame.allocate(ctx, {room.width, parts_of(2 * room.height, 3)}), "Out of memory.");
  }
  return true;
}

bool hdr_pipeline::fw_init_map_args_interm() {
  if (!on_unit) return true;
  LX_CHECK(ctx->acc, false, QZ_LX_HDR_V2, "Acceleration api not set");
  stopwatch watch;
  for (unit_frame& frame : work) {
    LX_CHECK(frame.map(*ctx->acc) == 0, false, QZ_LX_HDR_V2, "Failed to map fw args");
  }
  watch.lap(__func__);
  return true;
}

bool hdr_pipeline::fw_init_unmap_args_interm() {
  if (!on_unit) return true;
  stopwatch watch;
  int status = 0;
  for (unit_frame& frame : work) status |= frame.unmap();
  LX_CHECK(status == 0, false, QZ_LX_HDR_V2, "Failed to unmap fw args");
  watch.lap(__func__);
  return true;
}

bool hdr_pipeline::lay_out_frames() {
  padded = work[0].view();
  const ruk_size room = room_of_a_pyramid(size);
  for (int i = 0; i < std::ssize(work); i++) {
    std::optional view =
        qz_frame_alloc_view(work[i].frame, room.width, room.height, qz_frame_format_raw);
    REQUIRE(view, "Failed to reuse padded storage frame.");
    view->width = size.width;
    view->height = pyramid_frame_height(size.height);
    pyramids[i / 2][i % 2] = work[i].view(*view);
  }
  for (int pair = 0; pair < hdr_pair_count; pair++) {
    const std::optional view =
        qz_frame_alloc_view(work[pair].frame, size.width, size.height, qz_frame_format_nv12);
    REQUIRE(view, "Failed to initialize deghost out frame.");
    deghosted[pair] = work[pair].view(*view);
  }
  stride = deghosted[0].stride;
  frames.fill(deghosted[0]);  // for the engines to read the size from
  return true;
}

bool hdr_pipeline::create_fallback_engines() {
  for (int pair = 0; pair < hdr_pair_count; pair++) {
    const int k = other_frames[pair];
    owned_engine& engine = fallback_engines[pair];
    engine = qz_lx_fallback_create(ctx, {&frames[k], &frames[hdr_reference], &frames[k]}, {},
                                   &pairs[pair].motion, &pairs[pair].left_out, &fallback_config);
    REQUIRE(engine, "Failed to create %s fallback engine.", ordinal(pair));
    REQUIRE(engine.init() == QZ_LX_ERR_NONE, "Failed to initialize %s fallback engine.",
            ordinal(pair));
  }
  return true;
}

bool hdr_pipeline::create_warp_engines() {
  const log_source source = QZ_LX_HDR_V2.as(on_unit ? "hdr_init_qve" : "hdr_init_ref");
  for (int pair = 0; pair < hdr_pair_count; pair++) {
    const device_frame* const frame = &frames[other_frames[pair]];
    const qz_lx_motion* const motion = &pairs[pair].motion;
    owned_engine& engine = warp_engines[pair];
    engine = on_unit ? qz_lx_warp_create_qve(ctx, frame, &padded, motion)
                     : qz_lx_warp_create_ref(ctx, frame, frame, motion, warp_config);
    LX_CHECK(engine, false, source, "Failed to create %s warping engine.", ordinal(pair));
    LX_CHECK(engine.init() == QZ_LX_ERR_NONE, false, source,
             "Failed to initialize %s warping engine.", ordinal(pair));
  }
  return true;
}
