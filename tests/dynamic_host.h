// What the tests through the dynamic library share: their log and their tuning data.
#pragma once

#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "tuning_blob.h"

using lines = std::vector<std::string>;

inline lines logged;
inline void keep(const char* line, void*) {
  static std::mutex keeping;
  const std::lock_guard lock(keeping);
  logged.push_back(line);
}
inline constexpr qz_lx_log_env log_env = {keep, keep, keep};
inline lines take_log() { return std::exchange(logged, {}); }
