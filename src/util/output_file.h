// A file that is being written, and closed when its scope ends.
#pragma once

#include <algorithm>
#include <cstdarg>
#include <cstdio>

#include "base/owned.h"
#include "platform/platform.h"
#include "util/plane.h"

// It tests false if it could not be made, and must then be left alone. A write that fails is
// remembered: ask is_written() at the end.
class output_file {
 public:
  explicit output_file(const char* path) : stream(path ? std::fopen(path, "wbe") : nullptr) {}

  explicit operator bool() const { return bool(stream); }

  // Whether all so far has reached the file.
  bool is_written() { return std::fflush(stream.get()) == 0 && !std::ferror(stream.get()); }

  void print(const char* format, ...) __attribute__((format(printf, 2, 3))) {
    const platform::decimal_point in_any_language;
    va_list arguments;
    va_start(arguments, format);
    std::vfprintf(stream.get(), format, arguments);
    va_end(arguments);
  }

  // The bytes of each value, as they lie in memory.
  template <class... Values>
  void put(const Values&... values) {
    (std::fwrite(&values, sizeof values, 1, stream.get()), ...);
  }

  // The same for pixel(x, y) of every pixel, row after row.
  template <class Pixel>
  void put_rows(ruk_size size, Pixel pixel) {
    constexpr int most = 1024;
    decltype(pixel(0, 0)) run[most];
    for (int y = 0; y < size.height; y++) {
      for (int left = 0; left < size.width; left += most) {
        const int count = std::min(size.width - left, most);
        for (int x = 0; x < count; x++) run[x] = pixel(left + x, y);
        std::fwrite(run, sizeof run[0], count, stream.get());
      }
    }
  }

  void put_rows(plane<const uint8_t> bytes) {
    put_rows(bytes.size(), [=](int x, int y) { return bytes[y][x]; });
  }

 private:
  static void close(std::FILE* stream) { std::fclose(stream); }
  owned<std::FILE, close> stream;
};
