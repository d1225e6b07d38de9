// The sizes of resize specs and work buffers, and the inits that lay a spec out.
#include "kit/resize/spec.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <iterator>
#include <numeric>

#include "kit/core/control.h"
#include "kit/resize/resize.h"
#include "kit/resize/tables.h"

namespace {

// Works out how much memory a resize spec and its work buffer take, and builds the spec in the
// caller's memory. The size queries count in 64 bits and refuse what exceeds an int. An init
// checks its arguments, lets spec_layout place the record, the index tables and then any weights,
// and fills the tables. The record points at its tables by address, which ties a filled spec to
// its place. The work buffer query reads that record, so it has to follow an init.
constexpr int table_alignment = 32;

// For the record and the gaps before its two tables of weights.
constexpr int record_room = 216;
// Stops the build if the record grows until the two gaps, each shorter than 32 bytes, might no
// longer fit.
static_assert(sizeof(ruk_resize_spec) + 2 * table_alignment <= record_room);

// Rounds up to a multiple of 32, so 33 becomes 64. It is applied to counts as well as to bytes.
int64_t padded(int64_t size) { return round_up(size, table_alignment); }

// Divides both lengths by their greatest common divisor: 640 to 480 becomes 4 to 3, a pattern that
// repeats after 3 destination pixels. Lengths of 0 must be turned away before, since two of them
// would make the divisor 0.
ruk_resize_axis axis_of(int32_t srcLen, int32_t dstLen) {
  const int32_t divisor = std::gcd(srcLen, dstLen);
  return {srcLen, dstLen, srcLen / divisor, dstLen / divisor, nullptr, nullptr, nullptr, 0, 0};
}

// The tables cover one cycle instead of the whole axis: for 640 to 480, the taps of 3 positions
// and not of 480.
int64_t super_entries(const ruk_resize_axis& axis) {
  return int64_t(axis.dstReduced) * ruk_resize_super_taps(axis);
}

// A zero outranks a negative length: 0 x -5 is answered with rukStsNoOperation, not with an error.
ruk_status check_signs(ruk_size src, ruk_size dst) {
  const std::initializer_list<int32_t> lengths = {src.width, src.height, dst.width, dst.height};
  if (std::ranges::count(lengths, 0) > 0) return rukStsNoOperation;
  return std::min(lengths) < 0 ? rukStsSizeErr : rukStsNoErr;
}

// Zero lobes, as for nearest, let any positive size pass; three lobes ask for 6 pixels each way.
bool source_suffices(int interpolation, int lobes, ruk_size src, ruk_size dst) {
  if (interpolation == ruk_interp_super) return src.width >= dst.width && src.height >= dst.height;
  return std::min(src.width, src.height) >= 2 * lobes;
}

// The size query and the 8u init must agree on this test, or the spec would not match its reckoned
// layout.
bool has_fixed_point_linear() { return ruk_dispatch_index >= ruk_cpu_ssse3; }

// What a size query knows of an interpolation. Callers rely on the exact sizes, so they stay as
// they are where they leave more room than is used.
struct method_limits {
  ruk_interpolation interpolation;
  // The query is not told the number of lobes, so it checks the source against the fewest and
  // makes room for the most: Lanczos accepts 4 x 4 yet gets room for 6 taps.
  int fewest_lobes;
  int most_taps;
};
// Zero taps also mark the methods for which antialiasing is refused.
constexpr method_limits methods[] = {
    {ruk_interp_nearest, 0, 0}, {ruk_interp_linear, 1, 2},  {ruk_interp_cubic_bc, 2, 4},
    {ruk_interp_super, 0, 0},   {ruk_interp_lanczos, 2, 6},
};

int64_t table_room(const method_limits& method, const ruk_resize_axis& axis) {
  const int64_t positions = axis.dstLen;
  // The count is padded before it is multiplied: 10 positions take 4 * 32 = 128 bytes, not 64.
  const int64_t index = 4 * padded(positions);
  const int spare_weights = table_alignment * (method.most_taps - 1);
  switch (method.interpolation) {
    case ruk_interp_nearest:
      return index;
    case ruk_interp_linear:
      return 2 * index;
    case ruk_interp_super:
      return 4 * (padded(super_entries(axis)) + super_entries(axis));
    default:
      // For cubic with 10 positions the spare is 96, so 40 + 96 is padded to 160 floats, or 640
      // bytes, after 128 for the index.
      return index + 4 * padded(method.most_taps * positions + spare_weights);
  }
}

// An antialiasing filter widens with the reduction.
int64_t antialiasing_table_room(const method_limits& method, const ruk_resize_axis& axis) {
  const double scale = ruk_resize_scale(axis);
  // Linear with a scale of 2.5 gets 2 * ceil(2 * 2.5) = 10 taps.
  const int64_t taps = scale > 1 ? 2 * std::ceil(method.most_taps * scale) : method.most_taps;
  return 4 * padded(axis.dstLen) + padded(4 * taps * axis.dstLen);
}

int64_t spec_room(const method_limits& method, bool antialiasing, ruk_size src, ruk_size dst) {
  const ruk_resize_axis x = axis_of(src.width, dst.width);
  const ruk_resize_axis y = axis_of(src.height, dst.height);
  if (!antialiasing) return record_room + table_room(method, x) + table_room(method, y);
  const bool has_pairs = method.interpolation == ruk_interp_linear && src.width <= dst.width &&
                         has_fixed_point_linear();
  const int64_t pairs = has_pairs ? padded(int64_t(4) * dst.width) : 0;
  return record_room + antialiasing_table_room(method, x) + antialiasing_table_room(method, y) +
         pairs;
}

int64_t init_room(const method_limits& method, bool antialiasing, ruk_size dst) {
  // Without antialiasing, only cubic and Lanczos get a float for each position; nearest and linear
  // get none.
  const int floats_a_position = antialiasing ? 2 : method.most_taps > 2 ? 1 : 0;
  return 4 * floats_a_position * (padded(dst.width) + padded(dst.height));
}

// For each row of a cycle: a float for every source column of the tile, its taps and a pointer.
int64_t super_buffer_room(const ruk_resize_spec& spec, int64_t width, int channels) {
  const ruk_resize_axis& x = spec.axisX;
  const int64_t estimate = int64_t(float(x.srcReduced) * float(width) / float(x.dstReduced) + 3);
  // With millions of columns, single precision may fall short.
  const int64_t span = std::max(estimate, width * x.srcReduced / x.dstReduced + 2);
  // A tile cannot cover more columns than the source has, so the span is capped before padding.
  const int64_t floats = channels * padded(std::min<int64_t>(span, x.srcLen));
  const int64_t row = 4 * (floats + ruk_resize_super_taps(spec.axisY)) + 8;
  // Capping the row keeps the product within 64 bits; a size too large for an int is then refused
  // by the caller.
  return std::min<int64_t>(row, INT32_MAX) * spec.axisY.dstReduced + table_alignment;
}

// Starts a spec in the caller's buffer and places its tables one after the other, those of the rows
// before those of the columns.
class spec_layout {
 public:
  // `end` is declared before `record` and so is set first, as placing the record already moves it.
  // Clearing the record leaves null pointers for tables that are not placed, and a resize tells
  // float from fixed-point weights by that. The interpolation and the axes must be set before the
  // index tables are placed, because entries() reads them.
  spec_layout(uint8_t* buffer, ruk_interpolation interpolation, int lobes, ruk_size src,
              ruk_size dst)
      : end(align_up(buffer, ruk_resize_alignment)), record(*place<ruk_resize_spec>(1)) {
    std::memset(&record, 0, sizeof record);
    record.id = ruk_resize_spec_id;
    record.interpolation = interpolation;
    record.lobesX = record.lobesY = lobes;
    y() = axis_of(src.height, dst.height);
    x() = axis_of(src.width, dst.width);
    y().index = place<int32_t>(entries(y()));
    x().index = place<int32_t>(entries(x()));
  }

  ruk_resize_axis& y() { return record.axisY; }
  ruk_resize_axis& x() { return record.axisX; }

  void place_weights(int per_entry, int alignment) {
    y().weights = place<float>(per_entry * entries(y()), alignment);
    x().weights = place<float>(per_entry * entries(x()), alignment);
  }

  // A column entry takes two values and a row entry one: 10 columns and 10 rows need 40 and 20
  // bytes.
  void place_weights16() {
    y().weights16 = place<int16_t>(entries(y()));
    x().weights16 = place<int16_t>(2 * entries(x()));
  }

 private:
  int64_t entries(const ruk_resize_axis& axis) const {
    return record.interpolation == ruk_interp_super ? super_entries(axis) : axis.dstLen;
  }

  // Aligns the free end, hands out `count` items there and moves the end behind them. Nothing here
  // knows the buffer's length, so a larger layout needs larger sizes from ruk_resize_get_size_8u
  // too.
  template <class T>
  T* place(int64_t count, int alignment = alignof(T)) {
    T* const table = reinterpret_cast<T*>(align_up(end, alignment));
    end = reinterpret_cast<uint8_t*>(table + count);
    return table;
  }

  uint8_t* end;
  ruk_resize_spec& record;
};

// The checks of every init, and then fill(layout).
template <class Fill>
ruk_status init(ruk_interpolation interpolation, int lobes, ruk_size src, ruk_size dst,
                uint8_t* spec, Fill fill) {
  // The layout writes to the spec as soon as it is constructed, so all checks come before it and a
  // refused call leaves the buffer as it was.
  if (!spec) return rukStsNullPtrErr;
  if (ruk_status status = check_signs(src, dst)) return status;
  if (!source_suffices(interpolation, lobes, src, dst)) return rukStsSizeErr;
  fill(spec_layout(spec, interpolation, lobes, src, dst));
  return rukStsNoErr;
}

// Above level sse2, weights that underflow become zero, and the caller learns nothing of it.
control_bits silent_underflow() {
  if (ruk_dispatch_index == ruk_cpu_sse2) return {};
  return {.set = _MM_FLUSH_ZERO_ON | _MM_MASK_UNDERFLOW, .restored = _MM_EXCEPT_UNDERFLOW};
}

}  // namespace

ruk_status ruk_resize_get_size_8u(ruk_size srcSize, ruk_size dstSize, int interpolation,
                                  int antialiasing, int* specSize, int* initBufSize) {
  if (!specSize || !initBufSize) return rukStsNullPtrErr;
  if (ruk_status status = check_signs(srcSize, dstSize)) return status;
  if (interpolation == 0) return rukStsNotSupportedModeErr;
  const method_limits* const method =
      std::ranges::find(methods, ruk_interpolation(interpolation), &method_limits::interpolation);
  if (method == std::end(methods)) return rukStsInterpolationErr;
  if (antialiasing && method->most_taps == 0) return rukStsNotSupportedModeErr;
  if (!source_suffices(interpolation, method->fewest_lobes, srcSize, dstSize)) return rukStsSizeErr;

  // The extra bytes make up for what is skipped when the caller's pointer is aligned.
  const int64_t spec = spec_room(*method, antialiasing, srcSize, dstSize) + ruk_resize_alignment;
  const int64_t buffer = init_room(*method, antialiasing, dstSize) + ruk_resize_alignment;
  // Both sizes are tested before either is stored, so a failure leaves both outputs unchanged.
  if (spec > INT32_MAX || buffer > INT32_MAX) return rukStsSizeErr;
  *specSize = int(spec);
  *initBufSize = int(buffer);
  return rukStsNoErr;
}

ruk_status ruk_resize_get_buffer_size(const uint8_t* spec, ruk_size dstSize, int numChannels,
                                      int* bufSize) {
  if (!spec || !bufSize) return rukStsNullPtrErr;
  if (dstSize.width == 0 || dstSize.height == 0) return rukStsNoOperation;
  const ruk_resize_spec& record = ruk_resize_spec_in(spec);
  // The other fields mean something only once the id matches, so it is compared before they are
  // read.
  if (record.id != ruk_resize_spec_id) return rukStsContextMatchErr;
  if (numChannels != 1 && numChannels != 3 && numChannels != 4) return rukStsNumChannelsErr;
  if (dstSize.width < 0 || dstSize.height < 0) return rukStsSizeErr;

  // Tiles are cut to the destination, so a larger request needs no more room; the size is still
  // stored, and the warning tells of the cut.
  const int64_t width = std::min(dstSize.width, record.axisX.dstLen);
  const int64_t height = std::min(dstSize.height, record.axisY.dstLen);
  int64_t size = ruk_resize_alignment;
  if (record.interpolation == ruk_interp_super) {
    size += super_buffer_room(record, width, numChannels);
  } else {
    // Four bytes for each column and each row, and a row of floats for each tap.
    size += padded(4 * width) + padded(4 * height);
    // Three lobes, one channel and 100 columns take 6 rows of 416 bytes. Nearest has no lobes and
    // so no rows.
    size += 2 * record.lobesY * padded(4 * numChannels * width);
  }
  if (size > INT32_MAX) return rukStsSizeErr;
  *bufSize = int(size);
  return width < dstSize.width || height < dstSize.height ? rukStsSizeWrn : rukStsNoErr;
}

ruk_status ruk_resize_nearest_init_8u(ruk_size srcSize, ruk_size dstSize, uint8_t* spec) {
  return init(ruk_interp_nearest, 0, srcSize, dstSize, spec, [](spec_layout layout) {
    ruk_resize_nearest_table(layout.y());
    ruk_resize_nearest_table(layout.x());
  });
}

ruk_status ruk_resize_linear_init_8u(ruk_size srcSize, ruk_size dstSize, uint8_t* spec) {
  // Below ssse3 both depths share the float spec.
  if (!has_fixed_point_linear()) return ruk_resize_linear_init_16u(srcSize, dstSize, spec);
  return init(ruk_interp_linear, 1, srcSize, dstSize, spec, [](spec_layout layout) {
    layout.place_weights16();
    ruk_resize_linear_table_8u(layout.y(), false);
    ruk_resize_linear_table_8u(layout.x(), true);
  });
}

ruk_status ruk_resize_linear_init_16u(ruk_size srcSize, ruk_size dstSize, uint8_t* spec) {
  return init(ruk_interp_linear, 1, srcSize, dstSize, spec, [](spec_layout layout) {
    layout.place_weights(1, alignof(float));
    ruk_resize_linear_table(layout.y());
    ruk_resize_linear_table(layout.x());
  });
}

ruk_status ruk_resize_cubic_init_8u(ruk_size srcSize, ruk_size dstSize, float valueB, float valueC,
                                    uint8_t* spec, uint8_t* initBuffer) {
  // Tested before init() runs, so a missing buffer is reported even for an empty image.
  if (!initBuffer) return rukStsNullPtrErr;
  return init(ruk_interp_cubic_bc, 2, srcSize, dstSize, spec, [=](spec_layout layout) {
    layout.place_weights(4, table_alignment);
    // Both tables are filled inside one change of the floating-point control, so rows and columns
    // treat tiny weights alike.
    with_control(silent_underflow(), [&] {
      ruk_resize_cubic_table(layout.y(), valueB, valueC);
      ruk_resize_cubic_table(layout.x(), valueB, valueC);
    });
  });
}

ruk_status ruk_resize_lanczos_init_8u(ruk_size srcSize, ruk_size dstSize, uint32_t numLobes,
                                      uint8_t* spec, uint8_t* initBuffer) {
  if (!spec || !initBuffer) return rukStsNullPtrErr;
  // Repeats a check of init() so that an empty image is reported ahead of a wrong number of lobes.
  if (ruk_status status = check_signs(srcSize, dstSize)) return status;
  if (numLobes != 2 && numLobes != 3) return rukStsNotSupportedModeErr;
  return init(ruk_interp_lanczos, numLobes, srcSize, dstSize, spec, [=](spec_layout layout) {
    layout.place_weights(2 * numLobes, table_alignment);
    with_control(silent_underflow(), [&] {
      ruk_resize_lanczos_table(layout.y(), numLobes);
      ruk_resize_lanczos_table(layout.x(), numLobes);
    });
  });
}

ruk_status ruk_resize_super_init_8u(ruk_size srcSize, ruk_size dstSize, uint8_t* spec) {
  return init(ruk_interp_super, 0, srcSize, dstSize, spec, [](spec_layout layout) {
    // One weight is enough here, because an entry is already a single tap of a position.
    layout.place_weights(1, table_alignment);
    ruk_resize_super_table(layout.y());
    ruk_resize_super_table(layout.x());
  });
}
