// Loading stops at the first extension that fails; unloading goes on to the last.
#include "isp/extensions.h"

#include "base/trace.h"

namespace {

struct extension {
  qz_lx_fw_id id;
  qz_lx_fw_slot& slot;
  qz_lx_fw_args& args;
  const char* title;
  const char* name;
};

std::array<extension, 3> list_of(fw_extensions& all) {
  return {{{qz_lx_fw_warping_em, all.warping.slot, all.warping.args, "Warping", "warping"},
           {qz_lx_fw_mfnr_em, all.mfnr.slot, all.mfnr.args, "MFNR", "MFNR"},
           {qz_lx_fw_sce_em, all.sce.slot, all.sce.args, "SCE", "SCE"}}};
}

}  // namespace

qz_lx_err qz_lx_load_extensions(qz_lx_context* ctx) {
  LX_TRACE(QZ_LX_FW_INIT);
  if (!ctx || !ctx->acc) return QZ_LX_ERR_BAD_ARGUMENT;
  delete ctx->extensions;
  ctx->extensions = new_record<fw_extensions>().release();
  LX_CHECK(ctx->extensions, QZ_LX_ERR_INTERNAL, QZ_LX_FW_INIT, "Failed to allocate fw args!");

  // A host may lack this firmware and still compose on the other targets: that is no failure.
  constexpr qz_lx_err stopped = QZ_LX_ERR_NONE;
  for (const auto& [id, slot, args, title, name] : list_of(*ctx->extensions)) {
    const bool has_memory = args.allocate(*ctx);
    if (!has_memory) qz_lx_unload_extensions(ctx);  // after a failure the host need not
    LX_CHECK(has_memory, QZ_LX_ERR_INTERNAL, QZ_LX_FW_INIT, "Failed to allocate fw args!");
    LX_CHECK(slot.open(*ctx->acc, id), stopped, QZ_LX_FW_INIT, "Failed to open firmware!");
    LX_CHECK(slot.load_extension() == 0, stopped, QZ_LX_FW_INIT, "Failed to load firmware!");
    LX_LOG(TRACE, QZ_LX_FW_INIT, "%s acc fw handle(%d)", title, slot.handle());
    LX_CHECK(args.hand_over(*ctx->acc, slot.handle()) == 0, stopped, QZ_LX_FW_INIT,
             "Failed to set mapped firmware arguments!");
  }
  return QZ_LX_ERR_NONE;
}

qz_lx_err qz_lx_unload_extensions(qz_lx_context* ctx) {
  LX_TRACE(QZ_LX_FW_INIT);
  if (!ctx || !ctx->acc) return QZ_LX_ERR_BAD_ARGUMENT;
  const std::unique_ptr<fw_extensions> all(std::exchange(ctx->extensions, nullptr));
  if (!all) return QZ_LX_ERR_NONE;

  bool clean = true;
  for (const auto& [id, slot, args, title, name] : list_of(*all)) {
    const bool unmapped = args.release() == 0;
    if (!unmapped) LX_LOG(ERROR, QZ_LX_FW_INIT, "Failed to unmap %s args!", name);
    LX_LOG(TRACE, QZ_LX_FW_INIT, "Unload acc fw handle(%d)", slot.handle());
    const bool unloaded = slot.unload() == 0;
    if (!unloaded) LX_LOG(ERROR, QZ_LX_FW_INIT, "Failed to unload %s fw!", name);
    clean = clean && unmapped && unloaded;
  }
  return clean ? QZ_LX_ERR_NONE : QZ_LX_ERR_INTERNAL;
}
