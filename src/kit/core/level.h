// The base of every kit source that is built once for each processor level: elements at any
// address, the walk over the rows of images, work memory, saturation and rounding.
//
// Everything here and in such a source lies in the level's namespace, and what is not a public
// function in an unnamed one inside it: the linker would hand one level's copy of a shared inline
// function to all others. For the same reason no function template of the standard library is used.
#pragma once

#include <immintrin.h>

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <limits>
#include <type_traits>

#include "kit/core/alloc.h"
#include "kit/core/cpu.h"
#include "kit/core/types.h"

#define KIT_JOIN(a, b) a##b
#define KIT_COLUMN_OF(level) KIT_JOIN(ruk_cpu_, level)

namespace LEVEL {
namespace {

// The column of this build. What differs between levels asks it.
constexpr ruk_cpu_column column = KIT_COLUMN_OF(LEVEL);

template <class T>
constexpr T min(T a, T b) {
  return b < a ? b : a;
}
template <class T>
constexpr T max(T a, T b) {
  return a < b ? b : a;
}
template <class T>
constexpr T clamp(T value, T low, T high) {
  return min(max(value, low), high);
}

// Whether the level has a fused multiply-add.
constexpr bool fuses = column == ruk_cpu_avx2;

// a * b + c. A level that fuses rounds it once, the others round the product and then the sum.
template <class Real>
Real multiply_add(Real a, Real b, Real c) {
  if constexpr (!fuses) {
    return a * b + c;
  } else if constexpr (std::is_same_v<Real, float>) {
    return __builtin_fmaf(a, b, c);
  } else {
    return __builtin_fma(a, b, c);
  }
}

// Keeps the loop that it stands in from being vectorised, where that would only add code.
inline void keep_scalar() { asm(""); }

// An element at any byte address: images may have odd steps. Vector code for it costs the same.
template <class T>
struct any_address {
  typedef T type __attribute__((aligned(1), may_alias));
};
template <class T>
requires std::is_class_v<T>
struct any_address<T> {
  using type = T;
};
template <class T>
using element = typename any_address<T>::type;

// A pixel of several channels, as one element of an image. Loops over such elements are vectorised
// like loops over their channels.
template <class T, int Channels>
struct pixel {
  element<T> channel[Channels];
};

// The rows of an image: a pointer to the first and the bytes from a row to the next.
template <class T>
struct rows {
  element<T>* first;
  ptrdiff_t step;

  rows(T* image, ptrdiff_t bytes) : first(image), step(bytes) {}

  element<T>* operator[](ptrdiff_t y) const {
    using byte = std::conditional_t<std::is_const_v<T>, const char, char>;
    return reinterpret_cast<element<T>*>(reinterpret_cast<byte*>(first) + y * step);
  }
};

// The same image with its step cut to a whole number of elements, as some levels walk it.
template <class T>
rows<T> whole_step(rows<T> image) {
  image.step -= image.step % ptrdiff_t(sizeof(T));
  return image;
}

// The checks that most functions make, named after their order.
template <class... T>
ruk_status check_null_size(ruk_size roi, rows<T>... images) {
  if ((!images.first || ...)) return rukStsNullPtrErr;
  if (roi.width <= 0 || roi.height <= 0) return rukStsSizeErr;
  return rukStsNoErr;
}

template <class... T>
ruk_status check_null_size_step(ruk_size roi, rows<T>... images) {
  if (ruk_status status = check_null_size(roi, images...)) return status;
  return ((images.step <= 0) || ...) ? rukStsStepErr : rukStsNoErr;
}

template <class... T>
ruk_status check_null_step_size(ruk_size roi, rows<T>... images) {
  if ((!images.first || ...)) return rukStsNullPtrErr;
  if (((images.step <= 0) || ...)) return rukStsStepErr;
  return check_null_size(roi, images...);
}

// After the size: every step covers a row, and then is a whole number of elements.
template <class... T>
ruk_status check_null_size_cover(ruk_size roi, rows<T>... images) {
  if (ruk_status status = check_null_size(roi, images...)) return status;
  if (((images.step < roi.width * ptrdiff_t(sizeof(T))) || ...)) return rukStsStepErr;
  return ((images.step % sizeof(T) != 0) || ...) ? rukStsNotEvenStepErr : rukStsNoErr;
}

// The two rows may overlap.
template <class T>
void copy_row(ptrdiff_t length, element<T>* to, const element<T>* from) {
  if (length == 1) {
    *to = *from;
  } else if (to != from) {
    std::memmove(to, from, length * sizeof(T));
  }
}

template <class T>
void fill_row(ptrdiff_t length, element<T>* to, T value) {
  for (ptrdiff_t x = 0; x < length; x++) to[x] = value;
}

// Makes a row piece by piece in a block that stays in the first-level cache, and writes each piece
// past the caches.
template <class Body, class D, class... S>
void stream_row(ptrdiff_t length, Body body, element<D>* to, const element<S>*... from) {
  constexpr ptrdiff_t piece = 4096 / sizeof(D);
  alignas(64) char block[piece * sizeof(D)];
  for (ptrdiff_t x = 0; x < length; x += piece) {
    const ptrdiff_t count = min(length - x, piece);
    body(count, reinterpret_cast<element<D>*>(block), (from + x)...);
    const char* made = block;
    const char* const end = block + count * sizeof(D);
    char* out = reinterpret_cast<char*>(to + x);
    while (made < end && reinterpret_cast<uintptr_t>(out) % 16 != 0) *out++ = *made++;
    for (; end - made >= 16; made += 16, out += 16) {
      const __m128i word = _mm_loadu_si128(reinterpret_cast<const __m128i*>(made));
      _mm_stream_si128(reinterpret_cast<__m128i*>(out), word);
    }
    while (made < end) *out++ = *made++;
  }
}

// Runs body(length, to, from...) on every row of a region. Rows without gaps between them are one
// long row.
template <ruk_traffic traffic = ruk_traffic_kept, class Body, class D, class... S>
void each_row(ptrdiff_t width, ptrdiff_t height, Body body, rows<D> dst, rows<const S>... src) {
  const ptrdiff_t row_size = width * ptrdiff_t(sizeof(D));
  const ptrdiff_t moved = height * width * ptrdiff_t((sizeof(D) + ... + sizeof(S)));
  const bool streams = traffic != ruk_traffic_kept && ruk_streams(traffic, column, moved, row_size);
  if (dst.step == row_size && ((src.step == width * ptrdiff_t(sizeof(S))) && ...)) {
    width *= height;
    height = 1;
  }
  for (ptrdiff_t y = 0; y < height; y++) {
    if (streams) {
      stream_row<Body, D, S...>(width, body, dst[y], src[y]...);
    } else {
      body(width, dst[y], src[y]...);
    }
  }
  if (streams) _mm_sfence();
}

// Stores rule(from...) for every element of a region. Each element is read before it is written,
// so a source may be the destination itself.
template <ruk_traffic traffic = ruk_traffic_kept, class Rule, class D, class... S>
void map(ptrdiff_t width, ptrdiff_t height, Rule rule, rows<D> dst, rows<const S>... src) {
  const auto row = [=](ptrdiff_t length, element<D>* to, const element<S>*... from) {
#pragma GCC ivdep
    for (ptrdiff_t x = 0; x < length; x++) to[x] = rule(from[x]...);
  };
  each_row<traffic>(width, height, row, dst, src...);
}

// What a function asks of the steps of its images.
enum class steps {
  any,
  positive,
  positive_before_size,
  rounded_down,  // positive, and then cut to a whole number of elements
  covering,
};

template <class... T>
ruk_status check_images(steps asked, ruk_size roi, rows<T>... images) {
  if (asked == steps::any) return check_null_size(roi, images...);
  if (asked == steps::positive_before_size) return check_null_step_size(roi, images...);
  if (asked == steps::covering) return check_null_size_cover(roi, images...);
  return check_null_size_step(roi, images...);
}

// A whole element-wise function: its checks, then map.
template <steps asked, class Rule, class D, class... S>
ruk_status checked_map(ruk_size roi, Rule rule, rows<D> dst, rows<const S>... src) {
  if (ruk_status status = check_images(asked, roi, dst, src...)) return status;
  if constexpr (asked == steps::rounded_down) {
    map(roi.width, roi.height, rule, whole_step(dst), whole_step(src)...);
  } else {
    map(roi.width, roi.height, rule, dst, src...);
  }
  return rukStsNoErr;
}

// Work memory of one call, from the kit's allocator. Null where there is none.
template <class T>
class scratch {
 public:
  explicit scratch(int64_t count)
      : block(count > INT32_MAX ? nullptr : ruk_aligned_malloc(count * int64_t(sizeof(T)))) {}
  ~scratch() { ruk_aligned_free(block); }
  scratch(const scratch&) = delete;
  scratch& operator=(const scratch&) = delete;

  T* get() const { return static_cast<T*>(block); }

 private:
  void* block;
};

// The range of an integer type.
template <class T>
constexpr T lowest = std::numeric_limits<T>::min();
template <class T>
constexpr T highest = std::numeric_limits<T>::max();

// Clamps a value to the range of T, whose limits Wide must hold exactly.
template <class T, class Wide>
constexpr T saturate(Wide value) {
  return T(clamp(value, Wide(lowest<T>), Wide(highest<T>)));
}

// The same for a real number, which stays one. What is not a number becomes the highest value.
template <class T, class Real>
Real within_range(Real value) {
  value = value < Real(highest<T>) ? value : Real(highest<T>);
  return value > Real(lowest<T>) ? value : Real(lowest<T>);
}

// Saturates likewise, and rounds as the thread's control word says. The lower limit costs less
// after the conversion, which gives the lowest int for all that lies below it.
template <class T>
T pixel_in_current_mode(float value) {
  value = value < highest<T> ? value : highest<T>;
  return T(max<int>(__builtin_irintf(value), lowest<T>));
}

// value / 2^shift to the nearest integer, ties to the even one, for any value and a shift of 1 to
// the bits of Wide less one.
template <class Wide>
constexpr Wide round_half_even(Wide value, int shift) {
  const Wide half = Wide(1) << (shift - 1);
  const Wide quotient = value >> shift;
  const Wide rest = value & (half - 1 + half);
  return quotient + (rest > half - (quotient & 1));
}

}  // namespace
}  // namespace LEVEL
