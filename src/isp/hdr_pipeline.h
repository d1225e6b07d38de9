// What an instance of HDR version 2 keeps between its calls: work frames, engines, firmware, and
// the records through which these see the frames of a call.
//
// Its four work frames serve one stage after the other:
//
//   work frame   aligning     warping          deghosting     fusing the luma
//   0, padded    pyramid 0    the unit's       dark frame     dark frame
//   1            pyramid 1                     bright frame   bright frame
//   2            pyramid 2    pyramid 2                       the unit's
//   3            pyramid 3    pyramid 3                       the unit's
#pragma once

#include "base/engine.h"
#include "hdr/exposure_pairs.h"
#include "isp/fw_runner.h"
#include "isp/hdr_args.h"
#include "registration/fallback_engine.h"

// The stages on one target: 0, or -1 after an error line.
struct qz_lx_hdr_stage_runners {
  int (*multires_run)(hdr_pipeline& pipeline, int levels, std::span<const pyramid_job> jobs);
  int (*multires_start)(hdr_pipeline& pipeline, int levels, std::span<const pyramid_job> jobs);
  int (*multires_wait)(hdr_pipeline& pipeline);
  int (*deghosting)(hdr_pipeline& pipeline, const device_frame& reference,
                    std::span<const deghost_job> jobs);
  int (*lumaproc)(hdr_pipeline& pipeline, const lumaproc_job& job);
  int (*chromaproc)(hdr_pipeline& pipeline, const chromaproc_job& job);
};
extern const qz_lx_hdr_stage_runners hdr_firmware_runners, hdr_processor_runners;

struct hdr_pipeline : immovable {
  // For frames of that size. Null after an error line.
  static std::unique_ptr<hdr_pipeline> make(const qz_lx_context* ctx, ruk_size size, int target);

  // Unmaps the work frames from the host's unit: false if it refuses.
  bool fw_init_unmap_args_interm();

  const qz_lx_context* ctx;
  bool on_unit;
  const qz_lx_hdr_stage_runners* runners;
  ruk_size size;
  int stride;  // which the firmware expects of every frame

  unit_frame work[2 * hdr_pair_count];
  device_frame padded;
  device_frame pyramids[hdr_pair_count][2];  // the reference's last
  device_frame deghosted[hdr_pair_count];

  firmware<multires_params> multires;
  firmware<deghost_fw_params> deghosting;
  firmware<lumaproc_params> lumaproc;
  firmware<chromaproc_params> chromaproc;

  // Of the call that runs. The engines hold their addresses, and work on the frames in their place.
  device_frames frames;
  exposure_pairs pairs;

  owned_engine fallback_engines[hdr_pair_count];
  owned_engine warp_engines[hdr_pair_count];

 private:
  bool allocate_arguments();
  bool allocate_frames();
  bool fw_init_map_args_interm();
  bool lay_out_frames();
  bool create_fallback_engines();
  bool create_warp_engines();
};

// "1st" and "2nd", as the log calls the pairs.
inline const char* ordinal(int pair) { return pair == 0 ? "1st" : "2nd"; }
