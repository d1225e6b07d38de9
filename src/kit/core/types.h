// The records and argument codes that all kit functions share.
#pragma once

#include <cstdint>

#include "kit/core/status.h"

struct ruk_size {
  int32_t width, height;
};

struct ruk_point {
  int32_t x, y;
};

struct ruk_rect {
  int32_t x, y, width, height;
};

// Packed, so that an array of them may start at any address.
template <class T>
struct [[gnu::packed]] ruk_complex {
  T re, im;
};

// An element type passed as a value.
enum ruk_data_type : int32_t {
  ruk_8u = 1,
  ruk_8s = 3,
  ruk_16u = 5,
  ruk_16s = 7,
  ruk_32f = 13,
};

// Every other value rounds as ruk_round_nearest_away does.
enum ruk_round_mode : int32_t {
  ruk_round_zero = 0,
  ruk_round_nearest_even = 1,
  ruk_round_nearest_away = 2,
};

// No value is refused. Without a hint the scalings to 8u are fast, and the sum is accurate.
enum ruk_hint : int32_t {
  ruk_hint_none = 0,
  ruk_hint_fast = 1,
  ruk_hint_accurate = 2,
};

// What lies outside the region that a filter reads. The low four bits choose it for all sides; a
// flag says that on its side the pixels lie in memory all the same. Functions take the sum as int.
enum ruk_border_type : int32_t {
  ruk_border_const = 0,
  ruk_border_repl = 1,
  ruk_border_in_mem = 6,
  ruk_border_in_mem_top = 0x10,
  ruk_border_in_mem_bottom = 0x20,
  ruk_border_in_mem_left = 0x40,
  ruk_border_in_mem_right = 0x80,
  ruk_border_in_mem_all_sides = 0xF0,
};

enum ruk_interpolation : uint32_t {
  ruk_interp_nearest = 1,
  ruk_interp_linear = 2,
  ruk_interp_cubic = 4,
  ruk_interp_cubic_bc = 6,
  ruk_interp_super = 8,
  ruk_interp_lanczos = 16,
  ruk_interp_linear_half_up = 0x40000002,  // only for warps
  ruk_interp_smooth_edge = 0x80000000,
};
