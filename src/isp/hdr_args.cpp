// The layouts of the HDR firmware's blocks, and how they are filled.
#include "isp/hdr_args.h"

#define BLOCK multires_params
static_assert(sizeof(BLOCK) == 64 && sizeof(BLOCK::tables) == 32768);
static_assert(FIELD_AT(12, count) && FIELD_AT(16, levels) && FIELD_AT(20, frame) &&
              FIELD_AT(32, frame_addr) && FIELD_AT(48, pyramid_addr));
#undef BLOCK

void fw_init_set_args_multires(fw_args<multires_params>& args, int levels,
                               std::span<const pyramid_job> jobs) {
  multires_params& block = args.fresh_block();
  block.count = int32_t(jobs.size());
  block.levels = levels;
  block.frame = geometry_of(jobs[0].frame);
  args.tables() = {};
  for (int i = 0; i < block.count; i++) {
    const qz_lx_hist256* const mapping = jobs[i].mapping;
    block.frame_addr[i] = jobs[i].frame.address;
    block.pyramid_addr[i] = jobs[i].pyramid.address;
    args.tables().mapping[i].tabulate(
        [=](int luma) { return mapping ? mapping->lut[luma] : luma; });
  }
}

#define BLOCK deghost_fw_params
static_assert(sizeof(BLOCK) == 260 && sizeof(BLOCK::tables) == 49152);
static_assert(FIELD_AT(12, count) && FIELD_AT(16, luma_erode_factor) &&
              FIELD_AT(24, chroma_erode_factor) && FIELD_AT(32, luma_dilate_factor) &&
              FIELD_AT(40, chroma_dilate_factor) && FIELD_AT(48, luma_ramp.high) &&
              FIELD_AT(56, luma_ramp.low) && FIELD_AT(64, chroma_ramp) &&
              FIELD_AT(80, luma_ramp_gain) && FIELD_AT(88, chroma_ramp_gain) &&
              FIELD_AT(96, luma_ramp_shift) && FIELD_AT(104, chroma_ramp_shift) &&
              FIELD_AT(112, ref_bounds) && FIELD_AT(160, other_bounds) &&
              FIELD_AT(208, reliability_map) && FIELD_AT(216, frame) &&
              FIELD_AT(228, reference_addr) && FIELD_AT(236, aligned_addr) &&
              FIELD_AT(244, output_addr) && FIELD_AT(252, stripes) &&
              FIELD_AT(256, last_stripe_width));
#undef BLOCK

void fw_init_set_args_deghost(fw_args<deghost_fw_params>& args, const device_frame& reference,
                              std::span<const deghost_job> jobs) {
  deghost_fw_params& block = args.fresh_block();
  block.count = int32_t(jobs.size());
  block.frame = geometry_of(reference);
  block.stripes = parts_of(reference.width, 896);
  block.last_stripe_width = last_part_of(reference.width, 896);
  for (int i = 0; i < block.count; i++) {
    const qz_lx_deghost_params& params = *jobs[i].params;
    const auto set = [=](deghost_fw_params::range& range, const auto& given) {
      range.high[i] = given.high;
      range.low[i] = given.low;
    };
    block.luma_erode_factor[i] = params.luma_erode_gain * 512 / 9;
    block.chroma_erode_factor[i] = params.chroma_erode_gain * 512 / 9;
    block.luma_dilate_factor[i] = params.luma_dilate_gain * 4096 / 81;
    block.chroma_dilate_factor[i] = params.chroma_dilate_gain * 4096 / 81;
    set(block.luma_ramp, params.luma_ramp);
    set(block.chroma_ramp, params.chroma_ramp);
    block.luma_ramp_gain[i] = params.luma_ramp.gain;
    block.chroma_ramp_gain[i] = params.chroma_ramp.gain;
    block.luma_ramp_shift[i] = params.luma_ramp.shift;
    block.chroma_ramp_shift[i] = params.chroma_ramp.shift;
    for (int channel = 0; channel < 3; channel++) {
      set(block.ref_bounds[channel], params.ref_bounds[channel]);
      set(block.other_bounds[channel], params.other_bounds[channel]);
      args.tables().matching[i][channel].assign(params.luts[channel]);
    }
    block.reliability_map[i] = params.reliability_map;
    block.reference_addr[i] = reference.address;
    block.aligned_addr[i] = jobs[i].aligned.address;
    block.output_addr[i] = jobs[i].output.address;
  }
}

#define BLOCK lumaproc_params
static_assert(sizeof(BLOCK) == 136 && sizeof(BLOCK::tables) == 16384);
static_assert(FIELD_AT(12, levels) && FIELD_AT(16, count) && FIELD_AT(20, frame) &&
              FIELD_AT(32, stripes) && FIELD_AT(96, input_addr) &&
              FIELD_AT(108, input_pyramid_addr) && FIELD_AT(120, output_addr) &&
              FIELD_AT(124, output_pyramid_addr) && FIELD_AT(128, sharpening_levels) &&
              FIELD_AT(132, sharpness));
#undef BLOCK

void fw_init_set_args_lumaproc(fw_args<lumaproc_params>& args, const lumaproc_job& job) {
  lumaproc_params& block = args.fresh_block();
  block.levels = job.levels;
  block.count = int32_t(job.inputs.size());
  block.frame = geometry_of(job.inputs[0]);
  block.frame.stride = parts_of(block.frame.stride, 32) * 32;
  for (int level = 0; level <= job.levels && level < std::ssize(block.stripes); level++) {
    block.stripes[level] = parts_of(parts_of(block.frame.width, 1 << level), 1920);
  }
  for (int i = 0; i < block.count; i++) {
    block.input_addr[i] = job.inputs[i].address;
    block.input_pyramid_addr[i] = job.input_pyramids[i].address;
  }
  block.output_addr = job.output.address;
  block.output_pyramid_addr = job.output_pyramid.address;
  block.sharpening_levels = job.sharpening_levels;
  block.sharpness = job.sharpness;
  for (int i = 0; i < 2; i++) args.tables().weights[i].assign(job.weights.tables[i]);
}

#define BLOCK chromaproc_params
static_assert(sizeof(BLOCK) == 88 && sizeof(BLOCK::tables) == 73728);
static_assert(FIELD_AT(12, frame) && FIELD_AT(24, start) && FIELD_AT(32, end) &&
              FIELD_AT(40, weight_below) && FIELD_AT(48, weight_above) && FIELD_AT(56, slope) &&
              FIELD_AT(64, shift) && FIELD_AT(72, input_addr) && FIELD_AT(84, output_addr));
static_assert(TABLE_AT(32768, inverse) && TABLE_AT(40960, forward));
#undef BLOCK

void fw_init_set_args_chromaproc(fw_args<chromaproc_params>& args, const chromaproc_job& job) {
  chromaproc_params& block = args.fresh_block();
  block.frame = geometry_of(job.inputs[1]);
  for (int i = 0; i < 2; i++) {
    const qz_lx_chroma_segment& segment = job.segments[i];
    block.start[i] = segment.start;
    block.end[i] = segment.end;
    block.weight_below[i] = segment.weight_below;
    block.weight_above[i] = segment.weight_above;
    block.slope[i] = segment.slope;
    block.shift[i] = segment.shift;
  }
  for (int i = 0; i < 3; i++) block.input_addr[i] = job.inputs[i].address;
  block.output_addr = job.output.address;
  args.tables().reciprocal.assign(qz_lx_hdr_reciprocal_lut());
  args.tables().inverse.assign(job.tone.inverse);
  args.tables().forward.assign(job.tone.forward);
}
