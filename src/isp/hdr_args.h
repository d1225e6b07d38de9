// The jobs of the four stages of HDR version 2, and the blocks in which their firmware takes them.
// Frames are NV12, and share the geometry that their block names.
#pragma once

#include <span>

#include "hdr/chroma_stage.h"
#include "hdr/deghost_params.h"
#include "hdr/luma_weights.h"
#include "hdr/tone_lut.h"
#include "isp/fw_args.h"

// Builds pyramids of lumas, each seen through a table.
struct multires_params {
  static constexpr int most_pyramids = 4;
  static constexpr fw_texts texts = {};
  struct tables {
    byte_indexed mapping[most_pyramids];
  };

  fw_header header;
  int32_t count = 0;
  int32_t levels = 0;
  fw_geometry frame = {};
  uint32_t frame_addr[most_pyramids] = {};
  uint32_t pyramid_addr[most_pyramids] = {};
};

struct pyramid_job {
  device_frame frame;
  const qz_lx_hist256* mapping;  // null: none
  device_frame pyramid;
};

void fw_init_set_args_multires(fw_args<multires_params>& args, int levels,
                               std::span<const pyramid_job> jobs);

// Takes the ghosts out of the frames before and after the reference; an entry for each.
struct deghost_fw_params {
  static constexpr fw_texts texts = {};
  struct tables {
    byte_indexed matching[2][3];  // R, G, B
  };
  struct range {
    int32_t high[2];
    int32_t low[2];
  };

  fw_header header;
  int32_t count = 0;
  int32_t luma_erode_factor[2] = {};  // of the sum over 3 x 3, in 2^-13
  int32_t chroma_erode_factor[2] = {};
  int32_t luma_dilate_factor[2] = {};  // of the sum over 9 x 9, in 2^-16
  int32_t chroma_dilate_factor[2] = {};
  range luma_ramp = {};
  range chroma_ramp = {};
  int32_t luma_ramp_gain[2] = {};
  int32_t chroma_ramp_gain[2] = {};
  int32_t luma_ramp_shift[2] = {};
  int32_t chroma_ramp_shift[2] = {};
  range ref_bounds[3] = {};
  range other_bounds[3] = {};
  int32_t reliability_map[2] = {};
  fw_geometry frame = {};
  uint32_t reference_addr[2] = {};
  uint32_t aligned_addr[2] = {};
  uint32_t output_addr[2] = {};
  int32_t stripes = 0;
  int32_t last_stripe_width = 0;
};

struct deghost_job {
  device_frame aligned;
  const qz_lx_deghost_params* params;
  device_frame output;
};

void fw_init_set_args_deghost(fw_args<deghost_fw_params>& args, const device_frame& reference,
                              std::span<const deghost_job> jobs);

// Fuses the lumas.
struct lumaproc_params {
  static constexpr fw_texts texts = {};
  struct tables {
    byte_indexed weights[2];
  };

  fw_header header;
  int32_t levels = 0;
  int32_t count = 0;
  fw_geometry frame = {};
  int32_t stripes[16] = {};  // of each level
  uint32_t input_addr[3] = {};
  uint32_t input_pyramid_addr[3] = {};
  uint32_t output_addr = 0;
  uint32_t output_pyramid_addr = 0;
  int32_t sharpening_levels = 0;
  int32_t sharpness = 0;
};

using device_frames = std::array<device_frame, 3>;

struct lumaproc_job {
  device_frames inputs;
  device_frame output;
  // The firmware's work memory.
  device_frames input_pyramids;
  device_frame output_pyramid;
  int32_t levels;
  int32_t sharpening_levels;
  int32_t sharpness;
  qz_lx_luma_weights weights;
};

void fw_init_set_args_lumaproc(fw_args<lumaproc_params>& args, const lumaproc_job& job);

// Gives the output, whose luma is fused, its colours; an entry for each frame after the first.
struct chromaproc_params {
  static constexpr fw_texts texts = {};
  struct tables {
    replicated_table<linear_levels> reciprocal;
    byte_indexed inverse;
    replicated_table<linear_levels> forward;
  };

  fw_header header;
  fw_geometry frame = {};
  int32_t start[2] = {};
  int32_t end[2] = {};
  int32_t weight_below[2] = {};
  int32_t weight_above[2] = {};
  int32_t slope[2] = {};
  int32_t shift[2] = {};
  uint32_t input_addr[3] = {};
  uint32_t output_addr = 0;
};

struct chromaproc_job {
  device_frames inputs;
  device_frame output;
  qz_lx_chroma_segment segments[2];
  tone_luts tone;
};

void fw_init_set_args_chromaproc(fw_args<chromaproc_params>& args, const chromaproc_job& job);
