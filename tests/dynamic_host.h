// What the tests through the dynamic library share: their log and their tuning data.
#pragma once

#include <array>
#include <string>
#include <utility>
#include <vector>

#include "lx.h"

using lines = std::vector<std::string>;

inline lines logged;
inline void keep(const char* line, void*) { logged.push_back(line); }
inline constexpr qz_lx_log_env log_env = {keep, keep, keep};
inline lines take_log() { return std::exchange(logged, {}); }

// Tuning data of one record.
struct tuning_blob {
  tuning_blob(uint16_t id, std::array<uint8_t, 10> payload) : id(id), payload(payload) {}
  tuning_blob(const tuning_blob&) = delete;

  char tag[4] = {'T', 'Q', 'D', 'X'};
  uint32_t size = 44, unused[4] = {}, record_size = 20;
  uint16_t format = 0, id;
  std::array<uint8_t, 10> payload;
  const qz_lx_binary_data data = {this, size};
};
