// Tuning data of one record, which ends with its payload.
#pragma once

#include <array>

#include "lx.h"

struct tuning_blob {
  tuning_blob(uint16_t id, std::array<uint8_t, 10> payload) : id(id), payload(payload) {}
  tuning_blob(const tuning_blob&) = delete;

  char tag[4] = {'T', 'Q', 'D', 'X'};
  uint32_t size = 42, unused[4] = {}, record_size = 18;
  uint16_t format = 0, id;
  std::array<uint8_t, 10> payload;
  const qz_lx_binary_data data = {this, size};
};
