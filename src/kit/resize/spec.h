// The record of a resize spec, as it lies in the caller's buffer.
#pragma once

#include <cstdint>

#include "kit/core/align.h"
#include "kit/core/types.h"
#include "kit/resize/axis.h"

constexpr uint32_t ruk_resize_spec_id = 0x4B617389;

// It lies at the first multiple of 64 bytes in the caller's buffer, and its tables follow it.
struct ruk_resize_spec {
  uint32_t id;
  ruk_interpolation interpolation;
  int32_t lobesX, lobesY;  // half the taps; 0 for nearest and supersampling
  int32_t antialiasing;
  ruk_resize_axis axisY, axisX;
};

// Of the record and of the work buffer. Every reported size has room for the move.
constexpr int ruk_resize_alignment = 64;

// Static, so that no level shares its copy.
static inline const ruk_resize_spec& ruk_resize_spec_in(const uint8_t* buffer) {
  return *reinterpret_cast<const ruk_resize_spec*>(align_up(buffer, ruk_resize_alignment));
}
