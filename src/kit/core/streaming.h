// When a function streams, that is, writes past the caches, which a large result would only flush.
#pragma once

#include <cstddef>
#include <cstdint>

#include "kit/core/cpu.h"

// What a function does with memory, as far as the choice between ordinary stores and stores past
// the caches depends on it.
enum ruk_traffic : int32_t {
  ruk_traffic_kept,  // never past the caches
  ruk_traffic_copy,
  ruk_traffic_copy_image,
  ruk_traffic_copy_image_32f,
  ruk_traffic_scale_to_8u,
  ruk_traffic_widen,
  ruk_traffic_pack_8u,
  ruk_traffic_pack_16s,
  ruk_traffic_fill_8u,
  ruk_traffic_fill_32,
  ruk_traffic_fill_64f,
  ruk_traffic_fill_image,
  ruk_traffic_kinds,  // how many there are
};

// Whether a call that reads and writes `moved` bytes, in rows of `row` bytes at its destination,
// writes past the caches. No result depends on it, unless source and destination overlap.
bool ruk_streams(ruk_traffic traffic, ruk_cpu_column cpu, size_t moved, size_t row,
                 const ruk_cache_sizes& caches = ruk_cache_sizes_here());
