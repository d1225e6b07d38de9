// The frames of a compose call, and the steps with which version 1 begins and ends on any target.
#pragma once

#include <span>

#include "ull/config.h"

// As the host has passed them, but for the frames beyond a limit.
struct ull_call {
  const qz_frame* out;
  const qz_frame* out_pv;
  const qz_frame* in;
  const qz_frame* in_pv;
  int count;

  std::span<const qz_frame> inputs() const { return {in, size_t(count)}; }

  // Drops the frames beyond the limit, with a warning.
  void limit_to(int most_frames, log_source source);
};

// Checks and limits the frames. After that there is at least one, all are NV12 and, but for
// `in_pv`, whole, the inputs share one stride, and the output has their size.
qz_lx_err accept_call(ull_call& call, int most_frames, log_source source);

// The raw files of the dump mask's bit for ULL.
void dump_inputs(const ull_call& call, const qz_lx_ull_config& config);
void dump_output(const ull_call& call, const qz_lx_ull_config& config);

// Writes both outputs from a yuv420 frame.
qz_lx_err write_outputs(const qz_frame& result, const ull_call& call, log_source source);
