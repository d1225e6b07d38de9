// The sizes of resize specs and work buffers, and the inits that lay a spec out.
#include "kit/resize/spec.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numeric>

#include "kit/core/control.h"
#include "kit/resize/resize.h"
#include "kit/resize/tables.h"

namespace {

constexpr int table_alignment = 32;

// For the record and the gaps before its two tables of weights.
constexpr int record_room = 216;
static_assert(sizeof(ruk_resize_spec) + 2 * table_alignment <= record_room);

int64_t padded(int64_t size) { return round_up(size, table_alignment); }

ruk_resize_axis axis_of(int32_t srcLen, int32_t dstLen) {
  const int32_t divisor = std::gcd(srcLen, dstLen);
  return {srcLen, dstLen, srcLen / divisor, dstLen / divisor, nullptr, nullptr, nullptr, 0, 0};
}

int64_t super_entries(const ruk_resize_axis& axis) {
  return int64_t(axis.dstReduced) * ruk_resize_super_taps(axis);
}

ruk_status check_signs(ruk_size src, ruk_size dst) {
  const std::initializer_list<int32_t> lengths = {src.width, src.height, dst.width, dst.height};
  if (std::ranges::count(lengths, 0) > 0) return rukStsNoOperation;
  return std::min(lengths) < 0 ? rukStsSizeErr : rukStsNoErr;
}

bool source_suffices(int interpolation, int lobes, ruk_size src, ruk_size dst) {
  if (interpolation == ruk_interp_super) return src.width >= dst.width && src.height >= dst.height;
  return std::min(src.width, src.height) >= 2 * lobes;
}

// What a size query knows of an interpolation.
struct method {
  ruk_interpolation interpolation;
  int fewest_lobes;
  int most_taps;
};
constexpr method methods[] = {
    {ruk_interp_nearest, 0, 0}, {ruk_interp_linear, 1, 2},  {ruk_interp_cubic_bc, 2, 4},
    {ruk_interp_super, 0, 0},   {ruk_interp_lanczos, 2, 6},
};

int64_t table_room(const method& method, const ruk_resize_axis& axis) {
  const int64_t positions = axis.dstLen;
  const int64_t index = 4 * padded(positions);
  switch (method.interpolation) {
    case ruk_interp_nearest:
      return index;
    case ruk_interp_linear:
      return 2 * index;
    case ruk_interp_super:
      return 4 * (padded(super_entries(axis)) + super_entries(axis));
    default:
      return index + 4 * padded(method.most_taps * positions + 32 * (method.most_taps - 1));
  }
}

// An antialiasing filter widens with the reduction.
int64_t antialiasing_table_room(const method& method, const ruk_resize_axis& axis) {
  const double scale = ruk_resize_scale(axis);
  const int64_t taps = scale > 1 ? 2 * std::ceil(method.most_taps * scale) : method.most_taps;
  return 4 * padded(axis.dstLen) + padded(4 * taps * axis.dstLen);
}

int64_t super_buffer_room(const ruk_resize_spec& spec, int64_t width, int channels) {
  const ruk_resize_axis& x = spec.axisX;
  const int64_t span = int64_t(float(x.srcReduced) * float(width) / float(x.dstReduced) + 3);
  const int64_t floats = channels * padded(std::min<int64_t>(span, x.srcLen));
  const int64_t row = 4 * (floats + ruk_resize_super_taps(spec.axisY)) + 8;
  return std::min<int64_t>(row, INT32_MAX) * spec.axisY.dstReduced + table_alignment;
}

// Starts a spec in the caller's buffer and places its tables one after the other, those of the rows
// before those of the columns.
class spec_layout {
 public:
  spec_layout(uint8_t* buffer, ruk_interpolation interpolation, int lobes, ruk_size src,
              ruk_size dst)
      : end(align_up(buffer, ruk_resize_alignment)),
        record(*place<ruk_resize_spec>(1)),
        y(record.axisY),
        x(record.axisX) {
    std::memset(&record, 0, sizeof record);
    record.id = ruk_resize_spec_id;
    record.interpolation = interpolation;
    record.lobesX = record.lobesY = lobes;
    y = axis_of(src.height, dst.height);
    x = axis_of(src.width, dst.width);
    for (ruk_resize_axis* axis : {&y, &x}) axis->index = place<int32_t>(entries(*axis));
  }

  void place_weights(int per_entry, int alignment) {
    for (ruk_resize_axis* axis : {&y, &x}) {
      end = align_up(end, alignment);
      axis->weights = place<float>(per_entry * entries(*axis));
    }
  }

  void place_weights16() {
    y.weights16 = place<int16_t>(entries(y));
    x.weights16 = place<int16_t>(2 * entries(x));
  }

 private:
  int64_t entries(const ruk_resize_axis& axis) const {
    return record.interpolation == ruk_interp_super ? super_entries(axis) : axis.dstLen;
  }

  template <class T>
  T* place(int64_t count) {
    T* const table = reinterpret_cast<T*>(end);
    end += count * sizeof(T);
    return table;
  }

  uint8_t* end;
  ruk_resize_spec& record;

 public:
  ruk_resize_axis& y;
  ruk_resize_axis& x;
};

// The checks of every init, and then fill(layout).
template <class Fill>
ruk_status init(ruk_interpolation interpolation, int lobes, ruk_size src, ruk_size dst,
                uint8_t* spec, Fill fill) {
  if (!spec) return rukStsNullPtrErr;
  if (ruk_status status = check_signs(src, dst)) return status;
  if (!source_suffices(interpolation, lobes, src, dst)) return rukStsSizeErr;
  fill(spec_layout(spec, interpolation, lobes, src, dst));
  return rukStsNoErr;
}

// Above level sse2, weights that underflow become zero, and the caller learns nothing of it.
control_scope silent_underflow() {
  constexpr uint32_t flush_and_mask = 0x8800;
  constexpr uint32_t underflow_flag = 0x10;
  if (ruk_dispatch_index == ruk_cpu_sse2) return {0, 0, 0};
  return {flush_and_mask, flush_and_mask, underflow_flag};
}

bool has_fixed_point_linear() { return ruk_dispatch_index >= ruk_cpu_ssse3; }

}  // namespace

ruk_status ruk_resize_get_size_8u(ruk_size srcSize, ruk_size dstSize, int interpolation,
                                  int antialiasing, int* specSize, int* initBufSize) {
  if (!specSize || !initBufSize) return rukStsNullPtrErr;
  if (ruk_status status = check_signs(srcSize, dstSize)) return status;
  if (interpolation == 0) return rukStsNotSupportedModeErr;
  const method* const method =
      std::ranges::find(methods, ruk_interpolation(interpolation), &method::interpolation);
  if (method == std::end(methods)) return rukStsInterpolationErr;
  if (antialiasing && method->most_taps == 0) return rukStsNotSupportedModeErr;
  if (!source_suffices(interpolation, method->fewest_lobes, srcSize, dstSize)) return rukStsSizeErr;

  const ruk_resize_axis x = axis_of(srcSize.width, dstSize.width);
  const ruk_resize_axis y = axis_of(srcSize.height, dstSize.height);
  const auto room = antialiasing ? antialiasing_table_room : table_room;
  int64_t spec = record_room + room(*method, x) + room(*method, y) + ruk_resize_alignment;
  if (antialiasing && interpolation == ruk_interp_linear && x.srcLen <= x.dstLen &&
      has_fixed_point_linear()) {
    spec += padded(int64_t(4) * x.dstLen);
  }
  const int floats_a_position = antialiasing ? 2 : method->most_taps > 2 ? 1 : 0;
  const int64_t init = 4 * floats_a_position * (padded(x.dstLen) + padded(y.dstLen));
  if (std::max(spec, init + ruk_resize_alignment) > INT32_MAX) return rukStsSizeErr;
  *specSize = int(spec);
  *initBufSize = int(init + ruk_resize_alignment);
  return rukStsNoErr;
}

ruk_status ruk_resize_get_buffer_size(const uint8_t* spec, ruk_size dstSize, int numChannels,
                                      int* bufSize) {
  if (!spec || !bufSize) return rukStsNullPtrErr;
  if (dstSize.width == 0 || dstSize.height == 0) return rukStsNoOperation;
  const ruk_resize_spec& record = ruk_resize_spec_in(spec);
  if (record.id != ruk_resize_spec_id) return rukStsContextMatchErr;
  if (numChannels != 1 && numChannels != 3 && numChannels != 4) return rukStsNumChannelsErr;
  if (dstSize.width < 0 || dstSize.height < 0) return rukStsSizeErr;

  const int64_t width = std::min(dstSize.width, record.axisX.dstLen);
  const int64_t height = std::min(dstSize.height, record.axisY.dstLen);
  int64_t size = ruk_resize_alignment;
  if (record.interpolation == ruk_interp_super) {
    size += super_buffer_room(record, width, numChannels);
  } else {
    // Four bytes for each column and each row, and a row of floats for each tap.
    size += padded(4 * width) + padded(4 * height);
    size += 2 * record.lobesY * padded(4 * numChannels * width);
  }
  if (size > INT32_MAX) return rukStsSizeErr;
  *bufSize = int(size);
  return width < dstSize.width || height < dstSize.height ? rukStsSizeWrn : rukStsNoErr;
}

ruk_status ruk_resize_nearest_init_8u(ruk_size srcSize, ruk_size dstSize, uint8_t* spec) {
  return init(ruk_interp_nearest, 0, srcSize, dstSize, spec, [](spec_layout layout) {
    ruk_resize_nearest_table(layout.y);
    ruk_resize_nearest_table(layout.x);
  });
}

ruk_status ruk_resize_linear_init_8u(ruk_size srcSize, ruk_size dstSize, uint8_t* spec) {
  if (!has_fixed_point_linear()) return ruk_resize_linear_init_16u(srcSize, dstSize, spec);
  return init(ruk_interp_linear, 1, srcSize, dstSize, spec, [](spec_layout layout) {
    layout.place_weights16();
    ruk_resize_linear_table_8u(layout.y, false);
    ruk_resize_linear_table_8u(layout.x, true);
  });
}

ruk_status ruk_resize_linear_init_16u(ruk_size srcSize, ruk_size dstSize, uint8_t* spec) {
  return init(ruk_interp_linear, 1, srcSize, dstSize, spec, [](spec_layout layout) {
    layout.place_weights(1, alignof(float));
    ruk_resize_linear_table(layout.y);
    ruk_resize_linear_table(layout.x);
  });
}

ruk_status ruk_resize_cubic_init_8u(ruk_size srcSize, ruk_size dstSize, float valueB, float valueC,
                                    uint8_t* spec, uint8_t* initBuffer) {
  if (!initBuffer) return rukStsNullPtrErr;
  return init(ruk_interp_cubic_bc, 2, srcSize, dstSize, spec, [=](spec_layout layout) {
    const control_scope scope = silent_underflow();
    layout.place_weights(4, table_alignment);
    ruk_resize_cubic_table(layout.y, valueB, valueC);
    ruk_resize_cubic_table(layout.x, valueB, valueC);
  });
}

ruk_status ruk_resize_lanczos_init_8u(ruk_size srcSize, ruk_size dstSize, uint32_t numLobes,
                                      uint8_t* spec, uint8_t* initBuffer) {
  if (!spec || !initBuffer) return rukStsNullPtrErr;
  if (ruk_status status = check_signs(srcSize, dstSize)) return status;
  if (numLobes != 2 && numLobes != 3) return rukStsNotSupportedModeErr;
  return init(ruk_interp_lanczos, numLobes, srcSize, dstSize, spec, [=](spec_layout layout) {
    const control_scope scope = silent_underflow();
    layout.place_weights(2 * numLobes, table_alignment);
    ruk_resize_lanczos_table(layout.y, numLobes);
    ruk_resize_lanczos_table(layout.x, numLobes);
  });
}

ruk_status ruk_resize_super_init_8u(ruk_size srcSize, ruk_size dstSize, uint8_t* spec) {
  return init(ruk_interp_super, 0, srcSize, dstSize, spec, [](spec_layout layout) {
    layout.place_weights(1, table_alignment);
    ruk_resize_super_table(layout.y);
    ruk_resize_super_table(layout.x);
  });
}
