// A warp as the image processing unit takes it: the source positions of nodes that lie 64 columns
// and 32 rows apart.
#pragma once

#include <cstdint>
#include <memory>

#include "base/context.h"

struct qz_lx_warp_descr {
  static constexpr int row_entries = 128;  // from one row of a table to the next
  static constexpr int widest_frame = (row_entries - 1) / 2 * 128;  // in whole blocks

  uint32_t table_width;  // in nodes
  uint32_t table_height;
  int32_t* x_coords;
  int32_t* y_coords;
  int32_t channel_height;    // the source rows that a band of 32 rows needs
  int32_t last_block_width;  // blocks are 128 x 64
  int32_t last_block_height;
  // The bands along the sides that the warped image leaves uncovered.
  int32_t extent_top;
  int32_t extent_bottom;
  int32_t extent_left;
  int32_t extent_right;
  int32_t fw_param;  // as it was allocated; never read

  size_t table_size() const { return size_t(table_height) * row_entries * sizeof(int32_t); }
};

// Returns the tables to the context that they came from.
struct qz_lx_warp_descr_free {
  const qz_lx_context* ctx;

  void operator()(qz_lx_warp_descr* descr) const;
};
using owned_warp_descr = std::unique_ptr<qz_lx_warp_descr, qz_lx_warp_descr_free>;

// A descriptor for frames of the size, with tables that the unit can reach. Null without memory.
owned_warp_descr qz_lx_warp_descr_alloc(const qz_lx_context* ctx, int32_t width, int32_t height,
                                        int32_t fw_param = 5);

// Which coordinates the firmware expects in the tables: variant 0 or 2. The mode is a qz_lx_target.
int qz_lx_warp_fw_variant(const qz_lx_acc_api* acc, int32_t mode);
