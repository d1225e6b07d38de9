// What the tests of the library's stages share: planes, frames and images of random samples in
// buffers of exactly their size, the builds of the pixel loops, the workers and the log.
#pragma once

#include <array>
#include <set>

#include "base/log.h"
#include "failing_allocation.h"
#include "host.h"
#include "kit_test.h"
#include "platform/parallel.h"
#include "util/frame.h"
#include "util/planar_image.h"

// A plane of random samples, with a gap of random length between its rows and none behind the last.
template <class T = uint8_t>
class test_plane : public plane<T> {
 public:
  test_plane(dice& roll, int width, int height) {
    const int pitch = width + roll.between(0, 1) * roll.between(1, 40);
    samples.resize(height > 0 ? size_t(pitch) * (height - 1) + width : 0);
    for (T& sample : samples) sample = roll.any<T>();
    plane<T>::operator=({samples.data(), pitch * int(sizeof(T)), width, height});
  }
  test_plane(test_plane&&) = default;

 private:
  std::vector<T> samples;
};

// The samples of a plane, row after row, to compare two planes by.
template <class T>
std::vector<std::remove_const_t<T>> samples_of(plane<T> image) {
  std::vector<std::remove_const_t<T>> samples;
  for (int y = 0; y < image.height; y++) {
    samples.insert(samples.end(), image[y], image[y] + image.width);
  }
  return samples;
}

// A frame of random bytes: nv12, yuv420, raw or raw16. A copy has pixels of its own.
class test_frame : public qz_frame {
 public:
  test_frame(dice& roll, int width, int height, int stride, int format = qz_frame_format_nv12)
      : qz_frame(*qz_frame_alloc_container(width, height, stride, nullptr, 0, format)),
        bytes(size) {
    for (uint8_t& byte : bytes) byte = roll.any<uint8_t>();
    data = bytes.data();
  }
  test_frame(const test_frame& other) : qz_frame(other), bytes(other.bytes) { data = bytes.data(); }
  test_frame& operator=(const test_frame&) = delete;

  std::vector<uint8_t> bytes;
};

// A planar image of random bytes, each plane in a buffer that ends with its last sample.
class test_planar : public qz_lx_planar_image {
 public:
  test_planar(dice& roll, ruk_size size, int type, int gap)
      : qz_lx_planar_image{size.width, size.height, 0, type, 0, {}, {}, {}} {
    stride = plane_of(*this, 0).width + gap;
    void** const pointers[] = {&plane0, &plane1, &plane2};
    for (int k = 0; k < 3; k++) {
      const plane<uint8_t> shape = plane_of(*this, k);
      if (shape.empty()) continue;
      bytes[k].resize(stride * (shape.height - 1) + shape.width);
      for (uint8_t& byte : bytes[k]) byte = roll.any<uint8_t>();
      *pointers[k] = bytes[k].data();
    }
  }
  test_planar(dice& roll, ruk_size size, int type)
      : test_planar(roll, size, type, roll.between(0, 9)) {}

  std::array<std::vector<uint8_t>, 3> bytes;
};

// What make() returns must be the same for 0, 1 and 7 workers.
template <class Make>
void is_the_same_for_any_workers(Make make) {
  const int usual = platform::worker_count();
  platform::set_worker_count(0);
  const auto alone = make();
  for (int workers : {1, 7}) {
    platform::set_worker_count(workers);
    EXPECT_TRUE(make() == alone) << workers << " workers";
  }
  platform::set_worker_count(usual);
}

// What make() returns, which must be the same with both builds of the pixel loops.
template <class Make>
auto same_with_both_builds(Make make) {
  const auto usual = make();
  with_both_builds([&] { EXPECT_TRUE(make() == usual); });
  return usual;
}

// The configuration of a log whose dumps, up to a level, go into the folder.
inline qz_lx_log_config dumping_into(const test_folder& folder, int level) {
  qz_lx_log_config config = {.log_frame_level = level};
  folder.file("").copy(config.dirname, sizeof config.dirname - 1);
  return config;
}

// How the names of the pictures begin that are dumped now.
inline std::string dump_prefix() {
  return "IMG_" + std::string(qz_lx_log_get_timestamp().text) + "_";
}

// While it lives, the library logs: lines read "[module:function:] message".
class test_log {
 public:
  explicit test_log(qz_lx_log_config config = {}) {
    config.print_level = false;
    config.print_func_name = true;
    config.env = &plain_log;
    qz_lx_log_init(QZ_LX_LOG_DEST_EXTERNAL, config);
  }
  ~test_log() {
    qz_lx_log_uninit();
    take();
  }

  // The lines since the last call.
  lines take() { return take_host_lines(); }
};

// The names of the pictures that run() dumps up to a level, without their prefix.
template <class Run>
std::set<std::string> names_dumped_by(int level, Run run) {
  const test_folder folder;
  const test_log log(dumping_into(folder, level));
  run();
  std::set<std::string> names;
  for (const auto& file : std::filesystem::directory_iterator(folder.file(""))) {
    names.insert(file.path().filename().string().substr(dump_prefix().size()));
  }
  return names;
}
