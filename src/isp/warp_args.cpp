// The layout of the warping firmware's block, and how it is filled.
#include "isp/warp_args.h"

#include <algorithm>

// Fills the block that tells the warping firmware what to warp, and maps the memory it works on.
// The node tables are allocated first, then mapped, and only then can the block be filled, since
// it holds their mapped addresses. The number of regions follows from the filled block.
#define BLOCK warping_params
// Each array over the frames takes 40 bytes, 10 entries of 4, so table_width at 148 puts
// table_height at 188. A changed most_frames or an inserted field would shift what follows, and
// the build stops here.
static_assert(FIELD_AT(4, header.completed) && FIELD_AT(8, header.address) && FIELD_AT(12, count) &&
              FIELD_AT(16, input.width) && FIELD_AT(20, input.height) &&
              FIELD_AT(24, input.stride) && FIELD_AT(28, output) && FIELD_AT(44, cell_columns) &&
              FIELD_AT(48, cell_rows) && FIELD_AT(52, cell_count) && FIELD_AT(56, margin_x) &&
              FIELD_AT(60, margin_y) && FIELD_AT(72, cell_rows_per_region) &&
              FIELD_AT(124, picture.columns) && FIELD_AT(128, picture.rows) &&
              FIELD_AT(132, picture.per_region) && FIELD_AT(136, borders) &&
              FIELD_AT(148, table_width) && FIELD_AT(188, table_height) &&
              FIELD_AT(228, channel_height) && FIELD_AT(268, last_block_width) &&
              FIELD_AT(308, last_block_height) && FIELD_AT(348, x_coords_addr) &&
              FIELD_AT(388, y_coords_addr) && FIELD_AT(428, input_addr) &&
              FIELD_AT(468, output_addr) && sizeof(BLOCK) == 472);
#undef BLOCK

// One frame with 2 picture parts, 1 border part and 8 rows of cells gives 2 + 1 + 8 / 4 = 5, as
// per_region is 1 and cell_rows_per_region is 4.
int warping_params::regions() const {
  return count * (parts_of(picture.columns * picture.rows, picture.per_region) +
                  parts_of(borders.columns * borders.rows, borders.per_region) +
                  parts_of(cell_rows, cell_rows_per_region));
}

bool warp_nodes::allocate(const qz_lx_context* ctx, ruk_size frame) {
  descr = qz_lx_warp_descr_alloc(ctx, frame.width, frame.height);
  return bool(descr);
}

bool fw_init_set_args_warping(fw_args<warping_params>& args, const qz_frame& input,
                              std::span<const frame_to_warp> frames, const device_frame& output,
                              ruk_point margin) {
  const auto is_mapped = [](const frame_to_warp& frame) {
    return frame.nodes->x_coords.address() != 0 && frame.nodes->y_coords.address() != 0;
  };
  // Tested before the block is touched. An address of 0 marks nodes or an output that are not
  // mapped.
  LX_CHECK(output.address != 0 && std::ranges::all_of(frames, is_mapped), false, QZ_LX_LOGGER,
           "Bad args!");
  warping_params& block = args.fresh_block();
  block.count = int32_t(frames.size());
  block.input = geometry_of(input);
  block.output = geometry_of(output);
  // Cells lie between nodes, so 121 by 69 nodes give 120 by 68 cells, 8160 in all. The first frame
  // speaks for all of them, which must share its layout.
  block.cell_columns = frames[0].nodes->descr->table_width - 1;
  block.cell_rows = frames[0].nodes->descr->table_height - 1;
  block.cell_count = block.cell_columns * block.cell_rows;
  block.margin_x = margin.x;
  block.margin_y = margin.y;
  // per_region is left out here and below, and so keeps its default of 1. An input of 7552 by 1600
  // is cut into 1 column and 2 rows.
  block.picture = {parts_of(input.width, 7552), parts_of(input.height, 800)};
  block.borders = {parts_of(output.width, 8192), parts_of(output.height - input.height, 768)};
  for (int i = 0; i < block.count; i++) {
    const warp_nodes& nodes = *frames[i].nodes;
    block.table_width[i] = nodes.descr->table_width;
    block.table_height[i] = nodes.descr->table_height;
    block.channel_height[i] = nodes.descr->channel_height;
    block.last_block_width[i] = nodes.descr->last_block_width;
    block.last_block_height[i] = nodes.descr->last_block_height;
    block.x_coords_addr[i] = nodes.x_coords.address();
    block.y_coords_addr[i] = nodes.y_coords.address();
    block.input_addr[i] = frames[i].address;
  }
  // One address for all frames, unlike input_addr: they share the output.
  block.output_addr = output.address;
  return true;
}

qz_lx_algo_status fw_init_map_args_warping(const qz_lx_acc_api* acc, std::span<warp_nodes> nodes,
                                           unit_frame* output) {
  LX_CHECK(acc, QZ_LX_ALGO_BAD_ARGUMENT, QZ_LX_LOGGER, "Bad args!");
  // Reads descr, so allocate must have succeeded for each of the nodes. What was mapped before a
  // failure is still mapped on return.
  const auto maps = [&](warp_nodes& it) {
    return it.x_coords.map(*acc, it.descr->x_coords, it.descr->table_size()) == 0 &&
           it.y_coords.map(*acc, it.descr->y_coords, it.descr->table_size()) == 0;
  };
  LX_CHECK(std::ranges::all_of(nodes, maps) && (!output || output->map(*acc) == 0),
           QZ_LX_ALGO_BAD_ARGUMENT, QZ_LX_LOGGER, "Mapping failed!");
  return QZ_LX_ALGO_OK;
}

qz_lx_algo_status fw_init_unmap_args_warping(std::span<warp_nodes> nodes, unit_frame* output) {
  int status = 0;
  for (warp_nodes& it : nodes) {
    // Or-ing keeps a failure, which no later 0 can clear, while the remaining mappings are still
    // released.
    status |= it.x_coords.unmap();
    status |= it.y_coords.unmap();
  }
  if (output) status |= output->unmap();
  LX_CHECK(status == 0, QZ_LX_ALGO_BAD_ARGUMENT, QZ_LX_LOGGER, "Unmapping failed!");
  return QZ_LX_ALGO_OK;
}
