// The arguments of the firmware that merges a dark burst (MFNR) and enhances its contrast (SCE).
#pragma once

#include <span>

#include "isp/fw_args.h"
#include "ull/mfnr.h"
#include "ull/sce_ref.h"

// The texts of either family, in the names of its own functions.
constexpr fw_texts ull_fw_texts(log_source module, const char* allocate, const char* hand_over,
                                const char* release) {
  return {.module = module,
          .allocate = allocate,
          .hand_over = hand_over,
          .release = release,
          .no_memory = "ERROR: Allocation fail!",
          .not_mapped = "ERROR: Map firmware arguments fail!",
          .no_address = "ERROR: Bad memory!",
          .params_refused = "ERROR: Set firmware arguments fail!",
          .tables_refused = "ERROR: Set mapped arguments failed",
          .not_unmapped = "ERROR: Unmap firmware arguments fail!"};
}

struct mfnr_fw_params {
  static constexpr int most_frames = 3;
  static constexpr fw_texts texts =
      ull_fw_texts(QZ_LX_LOGGER, "fw_init_alloc_args_mfnr", "fw_init_set_mapped_args_mfnr",
                   "fw_init_release_mapped_args_mfnr");
  struct tables {
    // By a quarter of the variance: what the filter of a single frame keeps, of 2^14.
    byte_indexed luma_slope, chroma_slope;
    byte_indexed weights[most_frames - 1];  // of frames 1 and 2, by their difference from frame 0
    replicated_table<128> reciprocal;
    byte_indexed fine_reciprocal;
  };
  // The parts into which one pass of the firmware cuts a frame.
  struct parts {
    int32_t first_column = 0;
    int32_t columns = 0;
    int32_t first_row = 0;
    int32_t rows = 0;
    int32_t per_region = 1;
  };

  fw_header header;
  fw_geometry frame = {};
  int32_t count = 0;
  int32_t base_index = 0;
  int32_t deghost_threshold = 0;  // of the base frame's weight, where 2^13 is all
  int32_t reserved = 0;
  parts passes[2] = {};
  int32_t last_part_width = 0;
  int32_t last_block_height = 0;
  uint32_t frame_addr[most_frames] = {};
  uint32_t scratch_addr = 0;
  uint32_t output_addr = 0;

  int regions() const;
};

struct sce_fw_params {
  static constexpr fw_texts texts =
      ull_fw_texts(QZ_LX_FW_INIT_SCE, "fw_init_alloc_args_sce", "fw_init_set_mapped_args_sce",
                   "fw_init_release_mapped_args_sce");
  struct tables {
    byte_indexed gce_curve, gce_gain, reciprocal;
  };

  fw_header header;
  fw_geometry frame = {};
  fw_geometry scratch = {};
  int32_t reserved1[2] = {};
  // The parts into which the firmware cuts the luma, and the chroma.
  int32_t columns[2] = {};
  int32_t reserved2 = 0;
  int32_t rows[2] = {};
  int32_t per_region[2] = {1, 1};
  // As in sce_ref_params.
  sce_linear_words local = {}, global = {}, chroma = {};
  int32_t highlights_thr = 0;
  int32_t de_linear_thr_high = 0;
  int32_t de_max_gain = 0;
  int32_t de_gain_slope = 0;
  int32_t chroma_sat = 0;
  int32_t chroma_offset = 0;
  uint32_t scratch_addr = 0;
  uint32_t input_addr = 0;
  uint32_t output_addr = 0;

  int regions() const;
};

// Where either firmware writes.
struct extension_frames {
  device_frame output;
  device_frame scratch;
};

// Inputs and output share one geometry. Both are false, after an error line, if a frame is not
// mapped. Of the frames to merge, the block has room for the first three.
bool fw_init_set_args_mfnr(fw_args<mfnr_fw_params>& args, const mfnr_params& params,
                           std::span<const device_frame> frames, const extension_frames& result);
bool fw_init_set_args_sce(fw_args<sce_fw_params>& args, const qz_lx_sce_settings& settings,
                          const device_frame& input, const extension_frames& result);
