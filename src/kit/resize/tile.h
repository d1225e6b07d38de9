// What every resize call does first: it checks its arguments and cuts its tile to the destination.
#pragma once

#include "kit/core/entry.h"
#include "kit/resize/spec.h"

// The arguments of a public function. One without a border replicates nothing.
struct ruk_resize_call {
  ruk_interpolation interpolation;
  const void* src;
  int srcStep;
  void* dst;
  int dstStep;
  ruk_point dstOffset;
  ruk_size dstSize;
  const uint8_t* spec;
  uint8_t* buffer;
  int borderType = ruk_border_in_mem;
};

// A tile along one axis.
struct ruk_resize_span {
  const ruk_resize_axis* axis;
  int32_t first, count;   // its destination positions
  int32_t before, after;  // its first and last positions whose taps meet a replicated border
};

struct ruk_resize_tile {
  ruk_resize_span x, y;
  int32_t lobes;
  const void* src;  // pixel (0, 0) of the source, wherever the tile lies
  int srcStep;
  void* dst;  // the tile's first pixel
  int dstStep;
  uint8_t* buffer;     // at a multiple of 64 bytes
  ruk_cpu_column cpu;  // the level that runs: one build serves two of them
  ruk_status status;   // for the caller, once the tile is made
};

// Anything but rukStsNoErr ends the call.
ruk_status ruk_resize_cut_tile(const ruk_resize_call& call, int sample_size, ruk_resize_tile* tile);
