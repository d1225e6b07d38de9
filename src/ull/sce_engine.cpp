// The operations of the SCE engine.
#include "ull/sce_engine.h"

#include "ull/sce.h"
#include "util/plane_ops.h"

namespace {

// The engine keeps pointers to the tuning, the runtime values and both pictures, not copies. What
// they point to must outlive its last run, and may be changed between runs.
struct qz_lx_sce_engine : qz_lx_engine {
  static constexpr engine_texts texts = {QZ_LX_SCE, "Failed to start SCE processing",
                                         "Failed while waiting SCE processing"};
  const qz_lx_sce_tuning* tuning;
  const qz_lx_sce_runtime* runtime;
  const yuv_planes<uint8_t>* src;
  const yuv_planes<uint8_t>* dst;
  qz_lx_sce_settings settings = {};
};

// Starting from the defaults makes a repeated init independent of earlier tunings and of runtime
// values that a run has written into `settings`.
qz_lx_err init(qz_lx_sce_engine* engine) {
  engine->settings = qz_lx_sce_default_settings;
  const qz_lx_err status = sce_tune(engine->settings, engine->tuning);
  LX_CHECK(status == QZ_LX_ERR_NONE, status, QZ_LX_SCE, "Error in SCE tuning.");
  return QZ_LX_ERR_NONE;
}

bool is_set(const yuv_planes<uint8_t>* picture) {
  return picture && picture->y.data && picture->u.data && picture->v.data;
}

qz_lx_err process_start(qz_lx_sce_engine* engine) {
  constexpr qz_lx_err refused = QZ_LX_ERR_BAD_ARGUMENT;
  LX_CHECK(engine, refused, QZ_LX_SCE, "Pointer to engine is NULL.");
  // Has to come before the pictures are dereferenced below. The check covers the descriptions as
  // well as their three data pointers.
  LX_CHECK(is_set(engine->src) && is_set(engine->dst), refused, QZ_LX_SCE,
           "Engine arguments are not set.");
  const yuv_planes<uint8_t> src = *engine->src, dst = *engine->dst;
  // The smaller stride must hold a row of the source's luma: a width of 1920 with strides of 2048
  // and 1900 is refused.
  LX_CHECK(src.y.width <= std::min(src.y.step, dst.y.step), refused, QZ_LX_SCE,
           "Invalid value for input or output plane stride.");

  sce_runtime_settings(engine->settings, engine->runtime);
  // Without a tuning there is no strength to read, so the picture is enhanced with the settings
  // that init left.
  if (engine->tuning && engine->tuning->enhancement_strength == 0) {
    copy_planes(src, dst);
    return QZ_LX_ERR_NONE;
  }
  LX_CHECK(qz_lx_sce(engine->settings, src, dst) == rukStsNoErr, QZ_LX_ERR_INTERNAL, QZ_LX_SCE,
           "SCE processing failed");
  return QZ_LX_ERR_NONE;
}

}  // namespace

owned_engine qz_lx_sce_create_cpu(const yuv_planes<uint8_t>* src, const yuv_planes<uint8_t>* dst,
                                  const qz_lx_sce_runtime* runtime,
                                  const qz_lx_sce_tuning* tuning) {
  // The last four arguments stand in the order of the engine's fields.
  return create_engine<qz_lx_sce_engine>(__func__,
                                         {.init = slot<init>, .process_start = slot<process_start>},
                                         tuning, runtime, src, dst);
}
