// The sizes and the memory of node tables.
#include "util/warp_descr.h"

#include "base/owned.h"
#include "base/page_memory.h"

namespace {

size_t table_size(const qz_lx_warp_descr& descr) {
  return size_t(descr.table_height) * descr.row_entries * sizeof(int32_t);
}

int32_t* new_table(const qz_lx_context* ctx, const qz_lx_warp_descr& descr) {
  void* table;
  qz_lx_alloc_buffer(ctx, &table, table_size(descr));
  return static_cast<int32_t*>(table);
}

}  // namespace

qz_lx_warp_descr* qz_lx_warp_descr_alloc(const qz_lx_context* ctx, int32_t width, int32_t height,
                                         int32_t fw_param) {
  qz_lx_warp_descr* const descr = new_record<qz_lx_warp_descr>().release();
  if (!descr) return nullptr;
  descr->table_width = uint32_t(round_up(width, 128) / 64 + 1);
  descr->table_height = uint32_t(round_up(height, 64) / 32 + 1);
  descr->last_block_width = (width - 1) % 128 + 1;
  descr->last_block_height = (height - 1) % 64 + 1;
  descr->fw_param = fw_param;
  descr->x_coords = new_table(ctx, *descr);
  descr->y_coords = new_table(ctx, *descr);
  if (descr->x_coords && descr->y_coords) return descr;
  qz_lx_warp_descr_free(ctx, descr);
  return nullptr;
}

void qz_lx_warp_descr_free(const qz_lx_context* ctx, qz_lx_warp_descr* descr) {
  if (!descr) return;
  if (descr->x_coords) qz_lx_free_buffer(ctx, descr->x_coords, table_size(*descr));
  if (descr->y_coords) qz_lx_free_buffer(ctx, descr->y_coords, table_size(*descr));
  delete descr;
}

int qz_lx_warp_fw_variant(const qz_lx_acc_api* acc, int32_t mode) {
  return acc && mode == 1 && (acc->isp_model == 7731 || acc->isp_model == 77) ? 2 : 0;
}
