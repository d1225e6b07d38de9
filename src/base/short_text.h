// Text that needs no memory of the heap, and so cannot fail. What does not fit is cut off.
#pragma once

#include <algorithm>
#include <cstdarg>
#include <cstdio>

#include "platform/platform.h"

template <size_t Size>
class short_text {
 public:
  short_text() { text[0] = 0; }

  // As printf does.
  void add(const char* format, ...) __attribute__((format(printf, 2, 3))) {
    va_list arguments;
    va_start(arguments, format);
    add(format, arguments);
    va_end(arguments);
  }
  void add(const char* format, va_list arguments) {
    const platform::decimal_point in_any_language;
    const int added = std::vsnprintf(text + length, Size - length, format, arguments);
    if (added > 0) length = std::min(length + added, Size - 1);
  }

  const char* c_str() const { return text; }

 private:
  char text[Size];
  size_t length = 0;
};
