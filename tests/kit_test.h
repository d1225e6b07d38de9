// What the tests of the kit's functions share: random images at any address, and the levels.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "kit/kit.h"

// Random numbers, the same ones in every run.
class dice {
 public:
  dice() = default;
  explicit dice(uint64_t seed) : engine(seed) {}

  int between(int lowest, int highest) {
    return std::uniform_int_distribution<int>(lowest, highest)(engine);
  }
  // Any bit pattern of T.
  template <class T>
  T any() {
    const uint64_t bits = engine();
    T value;
    std::memcpy(&value, &bits, sizeof value);
    return value;
  }

 private:
  std::mt19937_64 engine;
};

// An image within a larger block of random bytes. It starts at any address, and its rows may follow
// each other at once or after a gap of any size that is a multiple of `grain` bytes. The `margin`
// pixels around it, which a filter may read, are part of its surroundings.
template <class T>
class test_image {
 public:
  test_image(dice& roll, int width, int height, int margin = 0, int grain = 1)
      : row_size(width * int(sizeof(T))),
        height(height),
        row_step(row_size + 2 * margin * int(sizeof(T)) +
                 (roll.between(0, 1) ? 0 : grain * roll.between(1, 40))),
        start(64 + grain * roll.between(0, 15) + margin * (row_step + sizeof(T))),
        bytes(start + size_t(row_step) * (height + margin) + 64) {
    for (uint8_t& byte : bytes) byte = roll.any<uint8_t>();
    made = bytes;
  }

  T* data() { return row(0); }
  T* row(int y) { return reinterpret_cast<T*>(bytes.data() + start + ptrdiff_t(y) * row_step); }
  int step() const { return row_step; }

  T at(int x, int y) const {
    T value;
    std::memcpy(&value, address(x, y), sizeof value);
    return value;
  }
  void put(int x, int y, T value) {
    std::memcpy(const_cast<uint8_t*>(address(x, y)), &value, sizeof value);
  }
  // Puts make(roll) into each pixel.
  template <class Make>
  void fill(dice& roll, Make make) {
    const int width = row_size / int(sizeof(T));
    for (int n = 0; n < width * height; n++) put(n % width, n / width, make(roll));
  }

  // Whether every byte that is no pixel of the image is as it was made.
  bool surroundings_are_untouched() const {
    std::vector<uint8_t> expected = made;
    for (int y = 0; y < height; y++) {
      std::copy_n(address(0, y), row_size, expected.data() + (address(0, y) - bytes.data()));
    }
    return expected == bytes;
  }

 private:
  const uint8_t* address(int x, int y) const {
    return bytes.data() + start + ptrdiff_t(y) * row_step + x * ptrdiff_t(sizeof(T));
  }

  int row_size, height, row_step;
  size_t start;
  std::vector<uint8_t> bytes, made;
};

// The elements of a pixel: the first `channels` of `stride` are worked on.
struct layout {
  int channels, stride;
};
constexpr layout c1 = {1, 1};
constexpr layout c3 = {3, 3};
constexpr layout c4 = {4, 4};
constexpr layout ac4 = {3, 4};

// Runs body(cpu) with the kit at each level that this machine has.
template <class Body>
void at_every_level(Body body) {
  const ruk_cpu_column highest = ruk_classify(ruk_features_of(platform::processor)).cpu;
  const int usual = ruk_dispatch_index;
  for (int cpu = ruk_cpu_sse2; cpu <= highest; cpu++) {
    if (cpu == ruk_cpu_ssse3_movbe) continue;  // the same build as ruk_cpu_ssse3
    SCOPED_TRACE(std::string("level ") + ruk_cpu_names[cpu]);
    ruk_dispatch_index = cpu;
    body(ruk_cpu_column(cpu));
  }
  ruk_dispatch_index = usual;
}

// Runs the body with each build of the kernels, or of the library's pixel loops, that this machine
// can run.
template <class Body>
void with_both_builds(Body body) {
  at_every_level([&](ruk_cpu_column cpu) {
    if (cpu == ruk_cpu_sse2 || cpu == ruk_cpu_avx2) body();
  });
}

// A test of kernels, which runs with both builds.
#define KERNEL_TEST(suite, name)                          \
  static void suite##_##name();                           \
  TEST(suite, name) { with_both_builds(suite##_##name); } \
  static void suite##_##name()

// Holds function(src, srcStep, dst, dstStep, roi) to rule(pixel): at every level, on random images
// of at least the given size, in place and not.
template <class T, class Function, class Rule>
void maps_every_pixel(Function function, Rule rule, ruk_size least = {1, 1}) {
  at_every_level([&](ruk_cpu_column) {
    dice roll;
    for (int area = 0; area < 10000;) {
      const ruk_size roi = {least.width + roll.between(0, 150), least.height + roll.between(0, 3)};
      area += roi.width * roi.height;
      test_image<T> src(roll, roi.width, roi.height);
      test_image<T> apart(roll, roi.width, roi.height);
      const test_image<T> before = src;
      test_image<T>& dst = roll.between(0, 1) ? src : apart;
      ASSERT_EQ(function(src.data(), src.step(), dst.data(), dst.step(), roi), rukStsNoErr);
      for (int y = 0; y < roi.height; y++) {
        for (int x = 0; x < roi.width; x++) {
          ASSERT_EQ(dst.at(x, y), rule(before.at(x, y))) << "from " << +before.at(x, y);
        }
      }
      ASSERT_TRUE(dst.surroundings_are_untouched());
    }
  });
}

// The same for a function of two sources, either of which may be the destination.
template <class T, class Function, class Rule>
void combines_every_pixel(Function function, Rule rule) {
  at_every_level([&](ruk_cpu_column) {
    dice roll;
    for (int i = 0; i < 18; i++) {
      const ruk_size roi = {roll.between(1, 150), roll.between(1, 3)};
      const auto image = [&] { return test_image<T>(roll, roi.width, roi.height); };
      test_image<T> images[] = {image(), image(), image()};
      const test_image<T> first = images[0];
      const test_image<T> second = images[1];
      test_image<T>& dst = images[i % 3];
      ASSERT_EQ(function(images[0].data(), first.step(), images[1].data(), second.step(),
                         dst.data(), dst.step(), roi),
                rukStsNoErr);
      for (int y = 0; y < roi.height; y++) {
        for (int x = 0; x < roi.width; x++) {
          ASSERT_EQ(dst.at(x, y), rule(first.at(x, y), second.at(x, y)));
        }
      }
      ASSERT_TRUE(dst.surroundings_are_untouched());
    }
  });
}

// While it lives, the kit's allocator has no memory.
class without_memory {
 public:
  without_memory() {
    ruk_memory.malloc = [](size_t) -> void* { return nullptr; };
  }
  ~without_memory() { ruk_memory = hooks; }

 private:
  const ruk_memory_hooks hooks = ruk_memory;
};
