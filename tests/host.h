// A camera host as the library sees it: its log keeps the lines, and its files lie in a folder of
// their own.
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

#include "lx.h"

using lines = std::vector<std::string>;

inline lines host_lines;

inline void keep_host_line(const std::string& line) {
  static std::mutex keeping;
  const std::lock_guard lock(keeping);
  host_lines.push_back(line);
}

inline lines take_host_lines() { return std::exchange(host_lines, {}); }

inline void keep_as_it_is(const char* line, void*) { keep_host_line(line); }
inline constexpr qz_lx_log_env plain_log = {keep_as_it_is, keep_as_it_is, keep_as_it_is};

// Keeps each line behind the name of its callback.
inline constexpr qz_lx_log_env host_log = {
    [](const char* line, void*) { keep_host_line("debug " + std::string(line)); },
    [](const char* line, void*) { keep_host_line("error " + std::string(line)); },
    [](const char* line, void*) { keep_host_line("info " + std::string(line)); }};

// A test starts without the lines of those before it.
inline const bool sweeps_host_lines = [] {
  struct sweeper : testing::EmptyTestEventListener {
    void OnTestStart(const testing::TestInfo&) override { host_lines.clear(); }
  };
  testing::UnitTest::GetInstance()->listeners().Append(new sweeper);
  return true;
}();

// A folder that lasts as long as the test.
class test_folder {
 public:
  test_folder() {
    std::string name = std::filesystem::temp_directory_path() / "lx_XXXXXX";
    path = mkdtemp(name.data());
  }
  ~test_folder() { std::filesystem::remove_all(path); }

  std::string file(const std::string& name) const { return path / name; }

 private:
  std::filesystem::path path;
};

inline std::string content_of(const std::string& path) {
  std::ostringstream content;
  content << std::ifstream(path).rdbuf();
  return content.str();
}
