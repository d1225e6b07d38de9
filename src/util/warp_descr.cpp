// The sizes and the memory of node tables.
#include "util/warp_descr.h"

#include "base/owned.h"
#include "base/page_memory.h"
#include "kit/core/align.h"

namespace {

int32_t* new_table(const qz_lx_context* ctx, const qz_lx_warp_descr& descr) {
  void* table;
  qz_lx_alloc_buffer(ctx, &table, descr.table_size());
  return static_cast<int32_t*>(table);
}

}  // namespace

owned_warp_descr qz_lx_warp_descr_alloc(const qz_lx_context* ctx, int32_t width, int32_t height,
                                        int32_t fw_param) {
  // From here on the deleter does the cleaning up, so a return without the descriptor also gives
  // back a table that was already allocated.
  owned_warp_descr descr(new_record<qz_lx_warp_descr>().release(), {ctx});
  if (!descr) return nullptr;
  // Nodes enclose whole blocks, so there is one more than there are intervals: 1920 x 1080 gives
  // 1920 / 64 + 1 = 31 columns and, with the height rounded up to 1088, 35 rows.
  descr->table_width = uint32_t(round_up(width, 128) / 64 + 1);
  descr->table_height = uint32_t(round_up(height, 64) / 32 + 1);
  // A last block that is full counts as 128, not as 0: a width of 1920 gives 128, and a height of
  // 1080 gives 56 below.
  descr->last_block_width = (width - 1) % 128 + 1;
  descr->last_block_height = (height - 1) % 64 + 1;
  descr->fw_param = fw_param;
  // The size of a table follows from table_height, which must be set before this and stay as it is
  // until the deleter passes the same size back.
  descr->x_coords = new_table(ctx, *descr);
  descr->y_coords = new_table(ctx, *descr);
  if (!descr->x_coords || !descr->y_coords) return nullptr;
  return descr;
}

void qz_lx_warp_descr_free::operator()(qz_lx_warp_descr* descr) const {
  if (descr->x_coords) qz_lx_free_buffer(ctx, descr->x_coords, descr->table_size());
  if (descr->y_coords) qz_lx_free_buffer(ctx, descr->y_coords, descr->table_size());
  delete descr;
}

// The stepping does not matter here, though it chooses the firmware's name.
int qz_lx_warp_fw_variant(const qz_lx_acc_api* acc, int32_t mode) {
  const bool on_unit = acc && mode == QZ_LX_TARGET_QVE;
  return on_unit && (acc->isp_model == 7731 || acc->isp_model == 77) ? 2 : 0;
}
