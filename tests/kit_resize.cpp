// The pixels that the resize functions make.
#include "kit_resize.h"

#include <sys/mman.h>

#include <algorithm>
#include <cfenv>
#include <cmath>
#include <numbers>
#include <optional>

namespace {

// Checks resized pixels against a slow model in double precision. taps_of lists the source pixels
// and weights behind one destination position, random_resize draws a case and runs it in its
// constructor, and agrees compares each pixel of the tile with what weighted_mean or
// fixed_point_blend makes of the column and row taps. Other tests hold results to literal values,
// stored checksums, the input itself or a second call with closer rows. Where the expected pixels
// depend on the processor level, the test picks them by the level that at_every_level hands it.
constexpr resize_method b_spline = {ruk_interp_cubic_bc, 2, 1, 0};
constexpr resize_method b05_c03 = {ruk_interp_cubic_bc, 2, 0.5f, 0.3f};
constexpr resize_method mitchell = {ruk_interp_cubic_bc, 2, 1.0f / 3, 1.0f / 3};

// Source and destination lengths: the ratios with constants of their own, then others of 1 to 68
// taps.
constexpr std::pair<int, int> super_ratios[] = {
    {2, 1}, {3, 1}, {4, 1}, {8, 1},  {3, 2},  {5, 2},  {7, 2},  {4, 3},
    {5, 4}, {6, 5}, {9, 8}, {5, 3},  {10, 7}, {7, 3},  {9, 4},  {8, 3},
    {1, 1}, {7, 6}, {7, 5}, {13, 6}, {11, 3}, {25, 2}, {70, 3}, {200, 3}};

// Takes a distance d of at least 0. The cubic comes out six times too large, which is harmless
// because weighted_mean divides by the sum of the weights: b_spline gives 4 at distance 0 and 1 at
// distance 1, and 4 + 1 + 1 = 6.
double kernel(resize_method method, double d) {
  if (method.interpolation == ruk_interp_linear) return 1 - d;
  if (method.interpolation == ruk_interp_lanczos) {
    const double x = std::numbers::pi * d;
    // The quotient would be 0 / 0 at the centre, where its limit is 1.
    return x == 0 ? 1 : method.lobes * std::sin(x) * std::sin(x / method.lobes) / (x * x);
  }
  const double b = method.b, c = method.c;
  if (d < 1) return (12 - 9 * b - 6 * c) * d * d * d + (12 * b + 6 * c - 18) * d * d + 6 - 2 * b;
  // Serves distances from 1 to 2; with two lobes no tap lies farther away.
  return (-b - 6 * c) * d * d * d + (6 * b + 30 * c) * d * d - (12 * b + 48 * c) * d + 8 * b +
         24 * c;
}

struct tap {
  int pixel;
  double weight;
};

// The taps of a destination position; their weights are not normalised.
std::vector<tap> taps_of(resize_method method, int from, int to, int position) {
  const double scale = double(from) / to;
  if (method.interpolation == ruk_interp_nearest) {
    // Takes the source pixel under the centre of the destination pixel. The - 1 sends a centre on
    // the edge between two pixels to the lower one: from 4 to 2, position 0 gives (1 * 4 - 1) / 4
    // = 0.
    return {{((2 * position + 1) * from - 1) / (2 * to), 1}};
  }
  std::vector<tap> taps;
  if (method.interpolation == ruk_interp_super) {
    // Measures in units of 1 / to of a source pixel, so that coverage stays a whole number. From 3
    // to 2, position 0 spans 0 to 3 and covers 2 of pixel 0 and 1 of pixel 1. The weights of a
    // position add up to `from`.
    for (int i = position * from / to; i * to < (position + 1) * from; i++) {
      const int covered =
          std::min((i + 1) * to, (position + 1) * from) - std::max(i * to, position * from);
      taps.push_back({i, double(covered)});
    }
    return taps;
  }
  // Pixel centres lie at halves, hence both shifts by 0.5. From 2 to 4, position 0 has its centre
  // at -0.25 and takes a quarter of pixel -1 and three quarters of pixel 0.
  const double centre = (position + 0.5) * scale - 0.5;
  for (int k = 1 - method.lobes; k <= method.lobes; k++) {
    // A centre can be negative, where a plain cast would round towards 0 and shift the taps. The
    // pixel may lie outside the image; tapped() settles what is read then.
    const int pixel = int(std::floor(centre)) + k;
    taps.push_back({pixel, kernel(method, std::abs(pixel - centre))});
  }
  return taps;
}

// A random tile of a random image, which may be stored bottom-up, with a random border.
template <class T>
struct random_resize {
  random_resize(dice& roll, resize_method method) : method(method) {
    std::tie(from.width, to.width) = lengths(roll, 160);
    std::tie(from.height, to.height) = lengths(roll, 16);
    if (method.interpolation == ruk_interp_super && roll.between(0, 7) == 0) {
      from = {2 * to.width, 2 * to.height};  // which has a path of its own
    }
    tile = {0, 0, to.width, to.height};
    if (roll.between(0, 1)) {
      // The corner comes first and the size from what is left, so the tile has at least one pixel
      // and stays inside the destination.
      tile.x = roll.between(0, to.width - 1);
      tile.y = roll.between(0, to.height - 1);
      tile.width = roll.between(1, to.width - tile.x);
      tile.height = roll.between(1, to.height - tile.y);
    }
    // Apart from the 6, the low four bits stay at 1 and the next four take any mix, as in 1 + 16 *
    // 5 = 0x51.
    if (roll.between(0, 1)) border = roll.between(0, 5) ? 1 + 16 * roll.between(0, 15) : 6;
    bottom_up = roll.between(0, 1);
    // The outermost taps lie up to `lobes` pixels outside the source, and sample() reads them
    // there when that side is not replicated.
    src.emplace(roll, from.width, from.height, method.lobes, sizeof(T));
    dst.emplace(roll, tile.width, tile.height, 0, sizeof(T));
    // A bottom-up source is passed as its last stored row with a negative step.
    resize_tile(method, src->row(bottom_up ? from.height - 1 : 0),
                bottom_up ? -src->step() : src->step(), from, dst->data(), dst->step(), to, tile,
                border);
  }

  // Returns source and destination length. Super takes whole cycles of a listed ratio, and the
  // source may pass `longest` by up to one cycle: 5 to 2 with longest 16 allows 4 cycles, so 20 to
  // 8. The other methods get a source of at least 2 * lobes pixels.
  std::pair<int, int> lengths(dice& roll, int longest) const {
    if (method.interpolation != ruk_interp_super) {
      return {roll.between(std::max(2 * method.lobes, 1), longest), roll.between(1, longest)};
    }
    const auto [src, dst] = super_ratios[roll.between(0, std::size(super_ratios) - 1)];
    const int cycles = roll.between(1, 1 + longest / src);
    return {src * cycles, dst * cycles};
  }

  std::vector<tap> columns(int x) const {
    return taps_of(method, from.width, to.width, tile.x + x);
  }
  std::vector<tap> rows(int y) const { return taps_of(method, from.height, to.height, tile.y + y); }

  // The source pixel that a tap reads.
  ruk_point tapped(int x, int y) const {
    // A side is replicated unless its bit is set in the border, or the border as a whole is
    // ruk_border_in_mem.
    const auto replicates = [&](int side) {
      return border != ruk_border_in_mem && !(border & side);
    };
    if (replicates(ruk_border_in_mem_left)) x = std::max(x, 0);
    if (replicates(ruk_border_in_mem_right)) x = std::min(x, from.width - 1);
    if (replicates(ruk_border_in_mem_top)) y = std::max(y, 0);
    if (replicates(ruk_border_in_mem_bottom)) y = std::min(y, from.height - 1);
    return {x, y};
  }
  int sample(int x, int y) const {
    const ruk_point at = tapped(x, y);
    // Taps count rows from the top of the picture. Bottom-up, row -1 therefore lies at
    // from.height, just after the last stored row.
    return src->at(at.x, bottom_up ? from.height - 1 - at.y : at.y);
  }

  resize_method method;
  ruk_size from, to;
  // In destination coordinates, whereas dst holds the tile alone and starts at its corner.
  ruk_rect tile;
  int border = ruk_border_repl;
  bool bottom_up;
  // Optional because their sizes are known only once the constructor has drawn them.
  std::optional<test_image<T>> src, dst;
};

// Holds every pixel of some random resizes to expected(resize, column taps, row taps).
template <class T, class Expected>
void agrees(resize_method method, int runs, double tolerance, Expected expected) {
  // ASSERT leaves only this function, so a failure ends these runs while the caller goes on with
  // its next case.
  dice roll;
  for (int run = 0; run < runs; run++) {
    const random_resize<T> resize(roll, method);
    ASSERT_TRUE(resize.dst->surroundings_are_untouched());
    for (int x = 0; x < resize.tile.width; x++) {
      const std::vector<tap> columns = resize.columns(x);
      for (int y = 0; y < resize.tile.height; y++) {
        ASSERT_NEAR(resize.dst->at(x, y), expected(resize, columns, resize.rows(y)), tolerance)
            << "run " << run << " at " << x << ", " << y;
      }
    }
  }
}

template <class T>
double weighted_mean(const random_resize<T>& resize, const std::vector<tap>& columns,
                     const std::vector<tap>& rows) {
  double sum = 0, weights = 0;
  for (const tap& row : rows) {
    for (const tap& column : columns) {
      sum += resize.sample(column.pixel, row.pixel) * column.weight * row.weight;
      weights += column.weight * row.weight;
    }
  }
  // Negative weights of the cubic and Lanczos kernels can push the mean beyond the range of T. It
  // is not rounded here, so the tolerances must leave room for rounding.
  return std::clamp<double>(sum / weights, 0, std::numeric_limits<T>::max());
}

TEST(kit_resize, makes_weighted_means_of_any_tile) {
  // About 0.5 of each tolerance is the rounding to whole samples, the rest is for coarser
  // arithmetic. Nearest copies one pixel and must match exactly.
  const struct {
    resize_method method;
    int runs;
    double tolerance_8u, tolerance_16u;
  } cases[] = {
      {nearest, 40, 0, 0},        {linear, 20, 0.54, 0.52},  {catmull_rom, 20, 0.501, 0.55},
      {b_spline, 3, 0.501, 0.55}, {b05_c03, 3, 0.501, 0.55}, {mitchell, 3, 0.501, 0.55},
      {lanczos2, 10, 0.51, 3},  // its kernel is made of straight lines
      {lanczos3, 20, 0.54, 10},   {super, 60, 0.501, 0.65},
  };
  at_every_level([&](ruk_cpu_column) {
    for (const auto& c : cases) {
      SCOPED_TRACE(&c - cases);
      agrees<uint8_t>(c.method, c.runs, c.tolerance_8u, weighted_mean<uint8_t>);
      agrees<uint16_t>(c.method, c.runs, c.tolerance_16u, weighted_mean<uint16_t>);
    }
  });
}

int fixed_point_blend(const random_resize<uint8_t>& resize, const std::vector<tap>& columns,
                      const std::vector<tap>& rows) {
  const auto blend = [](int a, int b, tap second) {
    // The cast truncates, so the small addition saves a product that should be whole but came out
    // a hair below.
    const int weight = int(second.weight * 16384 + 1e-7);
    return a * (16384 - weight) + b * weight;
  };
  const int x = columns[0].pixel, y = rows[0].pixel;
  const int upper = blend(resize.sample(x, y), resize.sample(x + 1, y), columns[1]);
  const int lower = blend(resize.sample(x, y + 1), resize.sample(x + 1, y + 1), columns[1]);
  // Taps that replication puts on the same pixel leave nothing to blend along that axis, and
  // another rounding applies.
  const ruk_point first = resize.tapped(x, y), last = resize.tapped(x + 1, y + 1);
  if (first.x != last.x && first.y != last.y) {
    // Each sum has 14 fraction bits. Dropping 8 leaves 6, the second blend adds 14, and 1 << 19 is
    // half a unit of the resulting 20.
    return (blend((upper + 128) >> 8, (lower + 128) >> 8, rows[1]) + (1 << 19)) >> 20;
  }
  // With a single column, both sums are a sample times 16384, so the shift by 14 loses nothing.
  const int value = first.y == last.y ? upper : blend(upper >> 14, lower >> 14, rows[1]);
  // Halves go up. Above an odd whole part the extra 1 also lifts the fraction just below a half: 1
  // + 8191 / 16384 gives 2, but 2 + 8191 / 16384 gives 2.
  return (value + 8192 + (value >> 14) % 2) >> 14;
}

TEST(kit_resize, blends_8u_in_fixed_point_from_level_ssse3_on) {
  at_every_level([](ruk_cpu_column cpu) {
    if (cpu >= ruk_cpu_ssse3) agrees<uint8_t>(linear, 100, 0, fixed_point_blend);
  });
}

TEST(kit_resize, rounds_halves) {
  const struct {
    resize_method method;
    ruk_size from, to;
    std::vector<uint8_t> src, expected;
    // Falls back on `expected`, so only cases that differ from level ssse3 on list it. The mean of
    // 0 and 1 is 0 below that level, where halves go to even, and 1 from there on.
    std::vector<uint8_t> from_ssse3 = expected;
  } cases[] = {
      {linear, {4, 2}, {2, 1}, {0, 1, 1, 2, 0, 1, 1, 2}, {0, 2}, {1, 2}},
      {linear,
       {2, 2},
       {3, 3},
       {3, 9, 6, 1},
       {3, 6, 9, 4, 5, 5, 6, 4, 1},
       {3, 6, 9, 5, 5, 5, 6, 4, 1}},
      {super, {8, 1}, {4, 1}, {1, 2, 2, 3, 0, 1, 254, 255}, {2, 2, 0, 254}},
      {super, {6, 2}, {3, 1}, {1, 1, 3, 3, 5, 5, 0, 0, 0, 0, 0, 0}, {0, 2, 2}},
  };
  at_every_level([&](ruk_cpu_column cpu) {
    for (const auto& c : cases) {
      EXPECT_EQ(resized(c.method, c.src, c.from, c.to),
                cpu < ruk_cpu_ssse3 ? c.expected : c.from_ssse3);
    }
  });
}

TEST(kit_resize, halves_by_the_threads_rounding_mode) {
  at_every_level([](ruk_cpu_column cpu) {
    std::fesetround(FE_UPWARD);
    // The mean is 4.25, which upward rounding turns into 5; an 8-bit result of 4 shows that the
    // mode had no effect.
    const auto from_8u = resized<uint8_t>(super, {4, 4, 4, 5}, {2, 2}, {1, 1});
    const auto from_16u = resized<uint16_t>(super, {4000, 4000, 4000, 4001}, {2, 2}, {1, 1});
    // The mode would outlast this callback and change the rounding of later tests.
    std::fesetround(FE_TONEAREST);
    EXPECT_EQ(from_8u[0], cpu < ruk_cpu_avx ? 5 : 4);
    EXPECT_EQ(from_16u[0], 4001);
  });
}

// A checksum of resized noise. The first and the last column are left out, so that the tile starts
// and ends inside a cycle.
template <class T>
uint32_t checksum(resize_method method, ruk_size from, ruk_size to) {
  // Each source must fit in here, and smaller ones use the top left part of the same noise.
  static constexpr ruk_size room = {400, 1200};
  static const std::vector<T> noise = [] {
    dice roll;
    std::vector<T> image(room.width * room.height);
    for (T& sample : image) sample = roll.any<T>();
    return image;
  }();
  const ruk_rect tile = {1, 0, to.width - 2, to.height};
  std::vector<T> dst(tile.width * tile.height);
  resize_tile(method, noise.data(), room.width * sizeof(T), from, dst.data(),
              tile.width * sizeof(T), to, tile);
  uint32_t sum = 0;
  // Multiplying before adding makes the sum depend on the order of the pixels. It wraps modulo
  // 2^32.
  for (T sample : dst) sum = 31 * sum + sample;
  return sum;
}

// Thirteen cycles leave some over from any size of group.
template <class T>
uint32_t super_checksum(int src_height, int dst_height) {
  uint32_t sum = 0;
  for (const auto& [src, dst] : super_ratios) {
    // Two cycles of 200 just fill the 400 columns of noise; thirteen would run past them.
    const int cycles = src < 20 ? 13 : 2;
    sum += checksum<T>(super, {src * cycles, src_height}, {dst * cycles, dst_height});
  }
  return sum;
}

// Sums in another order, or weights with another last bit, move a few pixels by one. The checksums
// were taken from the functions themselves: they tell that a result has changed, not which is
// right.
TEST(kit_resize, keeps_the_order_of_sums_of_each_level) {
  // Rows are indexed by the level's number and columns by the order of push_back in check, which
  // `cases` names.
  const std::vector<uint32_t> expected[] = {
      {0x6C3AD1B3, 0x38C0F819, 0x4F031E96, 0x122A63AD, 0x0D75A54A, 0xB5B46256},  // sse2
      {0x6C3AD1B3, 0x38C0F819, 0x4F031E96, 0x122A63AD, 0x0D75A54A, 0xB5B46256},  // sse3
      {0x6C3AD1B3, 0x219EAFCD, 0x21EFF4FD, 0x32929F7A, 0x0D75A54A, 0x240B39A1},  // ssse3
      {0x6C3AD1B3, 0x219EAFCD, 0x21EFF4FD, 0x93BDE85E, 0x0D75A54A, 0xFBD01B21},  // ssse3_movbe
      {0x6C3AD1B3, 0x219EAFCD, 0x21EFF4FD, 0x6F47D401, 0xD266E1B9, 0x785BD846},  // sse41
      {0x6C3AD1B3, 0x219EAFCD, 0x11792D78, 0xFAB6FEFB, 0x25D0BBB8, 0x785BD846},  // avx
      {0x0C6AD89D, 0x43D9D769, 0x2B7AFE5B, 0x68258BD1, 0x25D0BBB8, 0xD108E434},  // avx2
  };
  constexpr const char* cases[] = {
      "linear", "cubic", "Lanczos", "super 16u", "super 16u, columns alone", "super 8u"};
  const auto check = [&](ruk_cpu_column cpu) {
    std::vector<uint32_t> found;
    for (resize_method method : {linear, catmull_rom, lanczos3}) {
      found.push_back(checksum<uint16_t>(method, {19, 1200}, {31, 2003}));
    }
    found.push_back(super_checksum<uint16_t>(1200, 900));
    found.push_back(super_checksum<uint16_t>(300, 300));
    found.push_back(super_checksum<uint8_t>(300, 250));
    for (size_t i = 0; i < found.size(); i++) EXPECT_EQ(found[i], expected[cpu][i]) << cases[i];
  };
  at_every_level([&](ruk_cpu_column cpu) {
    check(cpu);
    if (cpu != ruk_cpu_ssse3) return;
    // This level is selected by hand, straight after ssse3, to check its own row of checksums.
    ruk_dispatch_index = ruk_cpu_ssse3_movbe;
    check(ruk_cpu_ssse3_movbe);
  });
}

template <class T>
void copies_and_keeps_constants(resize_method method) {
  dice roll;
  for (int run = 0; run < 20; run++) {
    // Six pixels are the least that lanczos3 is given, at two per lobe.
    const ruk_size from = {roll.between(6, 400), roll.between(6, 12)};
    std::vector<T> image(from.width * from.height);
    for (T& sample : image) sample = roll.any<T>();
    ASSERT_EQ(resized(method, image, from, from), image);

    // Super is only asked to shrink or keep a length, the others may double it.
    const int most = method.interpolation == ruk_interp_super ? 1 : 2;
    const ruk_size to = {roll.between(1, most * from.width), roll.between(1, most * from.height)};
    // At the maximum, weights that add up to slightly less than one show as a loss; random values
    // can also reveal a gain.
    const T value = run % 2 ? image[0] : std::numeric_limits<T>::max();
    std::ranges::fill(image, value);
    ASSERT_EQ(resized(method, image, from, to), std::vector<T>(to.width * to.height, value));
  }
}

TEST(kit_resize, copies_at_equal_sizes_and_keeps_constants) {
  at_every_level([](ruk_cpu_column) {
    for (resize_method method : {nearest, linear, catmull_rom, lanczos2, lanczos3, super}) {
      copies_and_keeps_constants<uint8_t>(method);
      copies_and_keeps_constants<uint16_t>(method);
    }
  });
}

// In long cycles, coverage that is carried in single precision drifts by whole pixels, or past the
// end of the source.
TEST(kit_resize, averages_the_right_pixels_in_long_cycles) {
  std::vector<std::pair<int, int>> cycles = {{3228, 3227}, {3412, 3391}, {16383, 16381},
                                             {3965, 1916}, {8162, 8055}, {8173, 8172}};
  // Neighbouring lengths share no factor, so the whole line is a single cycle.
  for (int length = 8192; length > 3000; length -= 97) cycles.push_back({length, length - 1});
  for (const auto& [from, to] : cycles) {
    constexpr uint16_t bright = 65000;  // saturation would hide a gain
    const std::vector<uint16_t> flat(from, bright);
    // Runs along the height, while the stripes below run along the width.
    ASSERT_EQ(resized(super, flat, {1, from}, {1, to}), std::vector(to, bright)) << from;

    std::vector<uint8_t> stripes(from);
    // With lengths this close, reading one pixel too far swaps bright for dark.
    for (int x = 0; x < from; x += 2) stripes[x] = 255;
    const std::vector<uint8_t> found = resized(super, stripes, {from, 1}, {to, 1});
    for (int x = 0; x < to; x++) {
      double sum = 0;
      // Super taps stay inside the source, so they index it directly, and their weights add up to
      // `from`.
      for (const tap& tap : taps_of(super, from, to, x)) sum += stripes[tap.pixel] * tap.weight;
      ASSERT_NEAR(found[x], sum / from, 0.76) << from << " to " << to << " at " << x;
    }
  }
}

TEST(kit_resize, reaches_rows_beyond_two_gigabytes) {
  constexpr ruk_size from = {6, 6}, to = {3, 3};
  constexpr int step = 1 << 29;
  // Six steps of 2^29 make 3 GiB, too much for an int; rows 4 and 5 start at 2^31 bytes or more.
  constexpr size_t size = size_t(step) * from.height;
  // Only the few pages that are written need real memory, so the reservation can be this large.
  void* const memory = mmap(nullptr, size, PROT_READ | PROT_WRITE,
                            MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  ASSERT_NE(memory, MAP_FAILED);
  uint8_t* const far_apart = static_cast<uint8_t*>(memory);
  std::vector<uint8_t> close;
  for (ptrdiff_t y = 0; y < from.height; y++) {
    std::fill_n(far_apart + y * step, from.width, 40 * y);
    // The same rows without gaps give the expected result at the same level.
    close.insert(close.end(), from.width, 40 * y);
  }
  at_every_level([&](ruk_cpu_column) {
    for (resize_method method : {nearest, linear, catmull_rom, lanczos3, super}) {
      std::vector<uint8_t> found(to.width * to.height);
      resize_tile(method, far_apart, step, from, found.data(), to.width, to, {0, 0, 3, 3});
      EXPECT_EQ(found, resized(method, close, from, to));
    }
  });
  munmap(memory, size);
}

}  // namespace
