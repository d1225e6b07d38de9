// The arguments of the warping firmware, which HDR and ULL share.
#pragma once

#include <span>

#include "base/status.h"
#include "isp/fw_args.h"
#include "util/warp_descr.h"

// The firmware warps each input by its nodes, through the padded output and back into its place.
struct warping_params {
  static constexpr int most_frames = 10;
  using tables = no_tables;
  static constexpr fw_texts texts = {.module = QZ_LX_LOGGER,
                                     .allocate = "fw_init_alloc_args_warping",
                                     .hand_over = "fw_init_set_mapped_args_warping",
                                     .release = "fw_init_release_mapped_args_warping",
                                     .no_memory = "Out of memory!",
                                     .not_mapped = "Firmware args mapping failed!",
                                     .params_refused = "Argument set failed!"};

  fw_header header;
  int32_t count = 0;
  fw_geometry input = {};
  fw_geometry output = {};
  int32_t reserved1 = 0;
  int32_t cell_columns = 0;  // between the nodes
  int32_t cell_rows = 0;
  int32_t cell_count = 0;
  int32_t margin_x = 0;
  int32_t margin_y = 0;
  int32_t reserved2[2] = {};
  int32_t cell_rows_per_region = 4;
  int32_t reserved3[most_frames + 2] = {};
  // The parts into which the firmware cuts the input, and the output's further rows.
  struct {
    int32_t columns = 0;
    int32_t rows = 0;
    int32_t per_region = 1;
  } picture = {}, borders = {};
  // Of each frame.
  uint32_t table_width[most_frames] = {};
  uint32_t table_height[most_frames] = {};
  int32_t channel_height[most_frames] = {};
  int32_t last_block_width[most_frames] = {};
  int32_t last_block_height[most_frames] = {};
  uint32_t x_coords_addr[most_frames] = {};
  uint32_t y_coords_addr[most_frames] = {};
  uint32_t input_addr[most_frames] = {};
  uint32_t output_addr = 0;

  int regions() const;
};

// The nodes of one frame's warp, and their mappings.
struct warp_nodes {
  // False without memory.
  bool allocate(const qz_lx_context* ctx, ruk_size frame);

  owned_warp_descr descr;
  unit_mapping x_coords, y_coords;
};

struct frame_to_warp {
  uint32_t address;
  const warp_nodes* nodes;
};

// For 1 to 10 frames that are laid out as `input`, with their corner at `margin` in the output.
// False, after an error line, if the output or some nodes are not mapped.
bool fw_init_set_args_warping(fw_args<warping_params>& args, const qz_frame& input,
                              std::span<const frame_to_warp> frames, const device_frame& output,
                              ruk_point margin);

// Of the nodes and, unless it is null, the output. A failure is QZ_LX_ALGO_BAD_ARGUMENT: the first
// ends the mapping, and none the unmapping.
qz_lx_algo_status fw_init_map_args_warping(const qz_lx_acc_api* acc, std::span<warp_nodes> nodes,
                                           unit_frame* output);
qz_lx_algo_status fw_init_unmap_args_warping(std::span<warp_nodes> nodes, unit_frame* output);
