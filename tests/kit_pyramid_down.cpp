// The next level of a pyramid: the state that makes it, its size and its pixels.
#include <cmath>
#include <memory>

#include "kit_test.h"

namespace {

// Tests the step from one pyramid level to the next: the state with its scaled kernel, the sizes
// the call accepts, and the pixels it makes. Most tests build a state with make_state and pass
// images through next_level, which asks for the size of the result first. One state serves all
// levels below its largest size. The pixels are compared with known values and with a slow model
// made of `mirrored`, `smoothed` and `blended`. Where the cpu levels round differently, the tests
// say which result belongs to which.
struct free_state {
  void operator()(ruk_pyramid_down_state* state) const {
    EXPECT_EQ(ruk_pyramid_layer_down_free_8u_c1(state), rukStsNoErr);
  }
};
using state_owner = std::unique_ptr<ruk_pyramid_down_state, free_state>;

state_owner make_state(ruk_size size, float rate, const std::vector<int16_t>& kernel) {
  ruk_pyramid_down_state* state = nullptr;
  EXPECT_EQ(
      ruk_pyramid_layer_down_init_8u_c1(&state, size, rate, kernel.data(), int(kernel.size()), 2),
      rukStsNoErr);
  return state_owner(state);
}

// An image in a block of just its size.
struct image {
  ruk_size size;
  // The default uses `size`, which must therefore stay declared before it. Writing image{size} is
  // enough to get a zeroed block without gaps between rows.
  std::vector<uint8_t> pixels = std::vector<uint8_t>(size_t(size.width) * size.height);

  uint8_t at(int x, int y) const { return pixels[size_t(y) * size.width + x]; }
};

ruk_status layer_down(const image& src, image& dst, const state_owner& state) {
  return ruk_pyramid_layer_down_8u_c1(src.pixels.data(), src.size.width, src.size,
                                      dst.pixels.data(), dst.size.width, dst.size, state.get());
}

image next_level(const image& src, const state_owner& state) {
  ruk_size size = {};
  // The rate comes from the state, not from the caller, because init may adjust it: 2.00001 counts
  // as 2.
  EXPECT_EQ(ruk_pyramid_get_down_roi(src.size, &size, state->rate), rukStsNoErr);
  image dst = {size};
  EXPECT_EQ(layer_down(src, dst, state), rukStsNoErr);
  return dst;
}

image random_image(dice& roll, ruk_size size) {
  image made = {size};
  for (uint8_t& pixel : made.pixels) pixel = roll.any<uint8_t>();
  return made;
}

TEST(kit_pyramid_down, scales_and_mirrors_kernels) {
  // Taps for 8 bits are scaled to a sum of 8192 and lose their fraction: 8192 / 3 gives 2730. The
  // 16-bit row adds up to 4096. Only the first half and the middle count, so {1, 2, 3} becomes {1,
  // 2, 1} with a sum of 4. A sum of 0 can't be scaled and leaves the taps alone.
  const struct {
    std::vector<int16_t> kernel;
    ruk_data_type type;
    std::vector<int16_t> taps;
    ruk_status status;
  } kernels[] = {
      {{1, 2, 1}, ruk_8u, {2048, 4096, 2048}, rukStsNoErr},
      {{1, 4, 6, 4, 1}, ruk_8u, {512, 2048, 3072, 2048, 512}, rukStsNoErr},
      {{-1, 6, -1}, ruk_16u, {-1024, 6144, -1024}, rukStsNoErr},
      {{-1, 4, -1}, ruk_8u, {-4096, 16384, -4096}, rukStsNoErr},
      {{1, 1, 1}, ruk_8u, {2730, 2730, 2730}, rukStsNoErr},
      {{1, 2, 3}, ruk_8u, {2048, 4096, 2048}, rukStsSymKernelExpected},
      {{-1, 2, -1}, ruk_8u, {-1, 2, -1}, rukStsNoErr},
  };
  ruk_pyramid_down_state* state = nullptr;
  for (const auto& k : kernels) {
    const int size = int(k.kernel.size());
    EXPECT_EQ(ruk_pyramid_layer_down_init(&state, {9, 9}, 2, k.type, 1, k.kernel.data(), size, 2),
              k.status);
    // A kernel that isn't symmetric gives a warning and still a state, so every round has one to
    // free.
    const state_owner owner(state);
    const auto* const taps = static_cast<const int16_t*>(state->taps);
    EXPECT_EQ(std::vector<int16_t>(taps, taps + size), k.taps);
  }

  // Mirrored from the left this is 0.5, 3, 0.5 with a sum of 4. Float taps are scaled to a sum of
  // 1: 0.125, 0.75, 0.125.
  const float kernel[] = {0.5f, 3, 0.75f};
  EXPECT_EQ(ruk_pyramid_layer_down_init(&state, {9, 9}, 2, ruk_32f, 3, kernel, 3, 2),
            rukStsSymKernelExpected);
  const state_owner owner(state);
  const auto* const taps = static_cast<const float*>(state->taps);
  EXPECT_EQ(std::vector<float>(taps, taps + 3), std::vector<float>({0.125f, 0.75f, 0.125f}));
}

TEST(kit_pyramid_down, refuses_states) {
  // Rows with several faults fix the order of the checks: size, then rate, kernel size and mode,
  // then channels, then type. The last row has no fault, so it gets as far as the allocation,
  // which fails.
  const struct {
    ruk_size size;
    float rate;
    // A plain int for the type lets a row pass 7, which init has to refuse.
    int type, channels, kernel_size, mode;
    ruk_status status;
  } calls[] = {
      {{9, 0}, 1, 7, 2, 4, 1, rukStsSizeErr},
      {{9, (1 << 24) - 32}, 2, ruk_8u, 1, 3, 2, rukStsSizeErr},
      {{9, 9}, 1, 7, 2, 3, 2, rukStsBadArgErr},
      {{9, 9}, 10.5f, ruk_8u, 1, 3, 2, rukStsBadArgErr},
      {{9, 9}, NAN, ruk_8u, 1, 3, 2, rukStsBadArgErr},
      {{9, 9}, 2, ruk_8u, 1, 4, 2, rukStsBadArgErr},
      {{9, 9}, 2, ruk_8u, 1, 1, 2, rukStsBadArgErr},
      {{9, 9}, 2, ruk_8u, 1, 3, 1, rukStsBadArgErr},
      {{9, 9}, 2, 7, 2, 3, 2, rukStsNumChannelsErr},
      {{9, 9}, 2, 7, 1, 3, 2, rukStsDataTypeErr},
      {{9, 9}, 10, ruk_8u, 1, 3, 2, rukStsMemAllocErr},
  };
  const int16_t kernel[] = {1, 2, 1};
  ruk_pyramid_down_state* state = nullptr;
  const without_memory exhausted;
  for (const auto& c : calls) {
    EXPECT_EQ(ruk_pyramid_layer_down_init(&state, c.size, c.rate, c.type, c.channels, kernel,
                                          c.kernel_size, c.mode),
              c.status);
  }
  EXPECT_EQ(ruk_pyramid_layer_down_init_8u_c1(nullptr, {9, 9}, 2, kernel, 3, 2), rukStsNullPtrErr);
  EXPECT_EQ(ruk_pyramid_layer_down_init_8u_c1(&state, {9, 9}, 2, nullptr, 3, 2), rukStsNullPtrErr);
  EXPECT_EQ(ruk_pyramid_layer_down_free_8u_c1(nullptr), rukStsNullPtrErr);
  EXPECT_EQ(state, nullptr);
}

TEST(kit_pyramid_down, takes_the_size_of_the_next_level) {
  const struct {
    ruk_size whole, src, dst;
    // Away from sse2, the source's height picks a level, and the destination must be the one after
    // it. 100x60 leads to 50x30, 25x15 and 13x8, so a source with 15 rows needs 13x8 whatever its
    // width. At sse2 the passed size itself is halved, and 40x15 needs 20x8. Where no level has
    // that height, as with 16 rows, or the source has a single row, both ways agree.
    ruk_status status, status_at_sse2;
  } calls[] = {
      {{100, 60}, {100, 60}, {50, 30}, rukStsNoErr, rukStsNoErr},
      {{100, 60}, {100, 60}, {49, 30}, rukStsSizeErr, rukStsSizeErr},
      {{100, 60}, {100, 60}, {50, 31}, rukStsSizeErr, rukStsSizeErr},
      {{100, 60}, {101, 60}, {51, 30}, rukStsSizeErr, rukStsSizeErr},
      {{100, 60}, {100, 61}, {50, 31}, rukStsSizeErr, rukStsSizeErr},
      // No levels, but as high as one.
      {{100, 60}, {90, 60}, {50, 30}, rukStsNoErr, rukStsSizeErr},
      {{100, 60}, {90, 60}, {45, 30}, rukStsSizeErr, rukStsNoErr},
      {{100, 60}, {40, 15}, {13, 8}, rukStsNoErr, rukStsSizeErr},
      {{100, 60}, {5, 15}, {13, 8}, rukStsNoErr, rukStsSizeErr},
      {{100, 60}, {40, 16}, {20, 8}, rukStsNoErr, rukStsNoErr},
      // Several levels have a single row.
      {{1000, 40}, {8, 1}, {4, 1}, rukStsNoErr, rukStsNoErr},
      {{1000, 40}, {8, 1}, {8, 1}, rukStsSizeErr, rukStsSizeErr},
      {{1000, 40}, {1, 1}, {1, 1}, rukStsNoErr, rukStsNoErr},
      {{9, 9}, {3, 1}, {2, 1}, rukStsNoErr, rukStsNoErr},
  };
  at_every_level([&](ruk_cpu_column cpu) {
    for (const auto& c : calls) {
      const state_owner state = make_state(c.whole, 2, {1, 4, 6, 4, 1});
      image dst = {c.dst};
      EXPECT_EQ(layer_down({c.src}, dst, state), cpu == ruk_cpu_sse2 ? c.status_at_sse2 : c.status)
          << c.src.width << "x" << c.src.height << " to " << c.dst.width << "x" << c.dst.height;
    }
  });
}

TEST(kit_pyramid_down, checks_pointers_then_steps_then_sizes) {
  const state_owner state = make_state({9, 9}, 2, {1, 2, 1});
  const state_owner damaged = make_state({9, 9}, 2, {1, 2, 1});
  // Init would refuse a rate of 1, so it is written into a finished state to reach the check in
  // the call itself.
  damaged->rate = 1;
  uint8_t pixels[81] = {};
  const auto call = [&](const uint8_t* src, int src_step, int height, uint8_t* dst, int dst_step,
                        ruk_pyramid_down_state* with) {
    // The destination is 4x4, but 9x9 needs 5x5. This size error stays hidden until pointers and
    // steps are in order.
    return ruk_pyramid_layer_down_8u_c1(src, src_step, {9, height}, dst, dst_step, {4, 4}, with);
  };
  at_every_level([&](ruk_cpu_column) {
    // The source step of 8 is shorter than a row of 9 and the height is 0, yet the null pointer is
    // reported. Each call below removes the fault that was found first.
    EXPECT_EQ(call(nullptr, 8, 0, pixels, 4, state.get()), rukStsNullPtrErr);
    EXPECT_EQ(call(pixels, 8, 0, nullptr, 4, state.get()), rukStsNullPtrErr);
    EXPECT_EQ(call(pixels, 8, 0, pixels, 4, nullptr), rukStsNullPtrErr);
    EXPECT_EQ(call(pixels, 8, 0, pixels, 4, state.get()), rukStsSizeErr);
    EXPECT_EQ(call(pixels, 8, 9, pixels, 4, state.get()), rukStsStepErr);
    EXPECT_EQ(call(pixels, 9, 9, pixels, 3, state.get()), rukStsStepErr);
    EXPECT_EQ(call(pixels, 9, 9, pixels, 4, state.get()), rukStsSizeErr);
    EXPECT_EQ(call(pixels, 9, 8, pixels, 4, damaged.get()), rukStsBadArgErr);
  });
}

// Pixels on the verge between two values, found among random images. Level avx2 fuses the sums of
// three and five taps; their order and the rounding depend on the column.
TEST(kit_pyramid_down, adds_and_rounds_by_level_and_column) {
  const struct {
    std::vector<int16_t> kernel;
    uint64_t seed;
    int x, y;
    int at_sse2, between, at_avx2;
  } pixels[] = {
      {{1, 1, 1}, 17393, 3, 1, 150, 149, 150},
      {{1, 1, 1}, 4027, 7, 4, 159, 160, 159},
      {{1, 8, 1, 8, 1}, 17906, 3, 4, 150, 149, 150},
      {{1, 8, 1, 8, 1}, 14379, 6, 4, 154, 155, 155},
      {{1, 1, 1, 2, 1, 1, 1}, 66, 1, 0, 130, 129, 129},
      {{1, 1, 1, 2, 1, 1, 1}, 2, 5, 3, 123, 123, 123},
  };
  at_every_level([&](ruk_cpu_column cpu) {
    for (const auto& p : pixels) {
      // The seed stands for a whole image, drawn pixel by pixel from the start of the sequence.
      // Another size or order of drawing would give other pixels, and the values above would no
      // longer hold.
      dice roll(p.seed);
      const image src = random_image(roll, {13, 9});
      const image dst = next_level(src, make_state(src.size, 1.5f, p.kernel));
      const int expected = cpu == ruk_cpu_sse2   ? p.at_sse2
                           : cpu == ruk_cpu_avx2 ? p.at_avx2
                                                 : p.between;
      EXPECT_EQ(dst.at(p.x, p.y), expected) << "seed " << p.seed;
    }
  });
}

// Five taps at a rate of about 2 lose carries in whole groups of eight columns, and round up from a
// quarter on.
TEST(kit_pyramid_down, halves_in_a_way_of_its_own) {
  image src = {{57, 7}};
  // Rows 0 and 4 hold 3, rows 2 and 6 hold 1 and the odd rows 0. Around row 0, mirrored, the taps
  // give (1 + 6 * 3 + 1) / 16 = 1.25, which rounds up to 2 unless a carry is lost. Around row 2
  // they give (3 + 6 + 3) / 16 = 0.75, which is 1 either way.
  for (int x = 0; x < 57; x++) {
    src.pixels[x] = src.pixels[4 * 57 + x] = 3;
    src.pixels[2 * 57 + x] = src.pixels[6 * 57 + x] = 1;
  }
  at_every_level([&](ruk_cpu_column cpu) {
    for (const float rate : {1.99999f, 2.0f, 2.00001f}) {
      const image dst = next_level(src, make_state(src.size, rate, {1, 4, 6, 4, 1}));
      for (int y = 0; y < 4; y++) {
        for (int x = 0; x < 29; x++) {
          // The result has 29 columns: three whole groups of eight, then columns 24 to 28, which
          // are summed exactly except at sse2.
          const bool is_exact = cpu != ruk_cpu_sse2 && x >= 24;
          EXPECT_EQ(dst.at(x, y), y % 2 == 0 && is_exact ? 2 : 1)
              << x << ", " << y << " at " << rate;
        }
      }
    }
  });
}

float random_rate(dice& roll) { return float(roll.between(105, 400)) / 100; }

// A random kernel with a sum of 32, whose scaled taps are exact.
std::vector<int16_t> random_kernel(dice& roll, int reach, int lowest_tap) {
  std::vector<int16_t> kernel(2 * reach + 1);
  kernel[reach] = 32;
  for (int i = 0; i < reach; i++) {
    // With at most 16 / reach for each tap, both sides together never exceed 32 and the middle
    // can't fall below 0. For a reach of 2 and taps 3 and 5 the middle is 32 - 6 - 10 = 16.
    kernel[i] = kernel[2 * reach - i] = roll.between(lowest_tap, 16 / reach);
    kernel[reach] -= 2 * kernel[i];
  }
  return kernel;
}

TEST(kit_pyramid_down, keeps_a_constant_image_through_all_levels) {
  at_every_level([](ruk_cpu_column) {
    dice roll;
    for (int i = 0; i < 100; i++) {
      image level = {{roll.between(1, i % 10 == 0 ? 1100 : 70), roll.between(1, 70)}};
      const float rates[] = {2, 1.99999f, random_rate(roll)};
      const float rate = rates[i % 3];
      const state_owner state =
          make_state(level.size, rate, random_kernel(roll, roll.between(1, 8), 0));
      const uint8_t value = roll.any<uint8_t>();
      std::fill(level.pixels.begin(), level.pixels.end(), value);
      // Ends at 1x1, as every level is smaller than the one before.
      while (level.pixels.size() > 1) {
        level = next_level(level, state);
        ASSERT_EQ(level.pixels, std::vector<uint8_t>(level.pixels.size(), value))
            << level.size.width << "x" << level.size.height << " at " << rate;
      }
    }
  });
}

int mirrored(int i, int length) {
  // With a length of 1 the loop below would turn i into -i and back forever.
  if (length == 1) return 0;
  while (i < 0 || i >= length) i = i < 0 ? -i : 2 * (length - 1) - i;
  return i;
}

// Eight times the smoothed pixel (x, y).
int smoothed(const image& src, const ruk_pyramid_down_state& state, int x, int y) {
  // The taps add up to about 2^13. The row sum loses 8 bits, the column sum multiplies by 2^13
  // again and the final shift takes 15, which leaves a factor of 2^3. A constant 100 becomes
  // 819200, then 3200, then 26214400 and at last 800. The sum starts at 2^14, half of the last
  // divisor, to round.
  const int reach = state.kernel_size / 2;
  // Points at the middle tap, so that offsets from -reach to reach serve as indices.
  const int16_t* const taps = static_cast<const int16_t*>(state.taps) + reach;
  // When the kernel is at least as long as the shorter side, every product is cut before it is
  // added. Three products of 2730 then give 10 + 10 + 10 = 30, where cutting their sum gives 31.
  const bool is_small = state.kernel_size >= std::min(src.size.width, src.size.height);
  int sum = 1 << 14;
  for (int dy = -reach; dy <= reach; dy++) {
    int exact = 0;
    int cut = 0;
    for (int dx = -reach; dx <= reach; dx++) {
      const int product =
          taps[dx] * src.at(mirrored(x + dx, src.size.width), mirrored(y + dy, src.size.height));
      exact += product;
      cut += product >> 8;
    }
    sum += taps[dy] * (is_small ? cut : exact >> 8);
  }
  return sum >> 15;
}

// value(i) between two samples, or the last one.
template <class Value>
int blended(Value value, int length, float position) {
  const int i = int(position);
  // The last sample has no right neighbour, so it is returned as it is and value() is never asked
  // for an index past the end.
  if (i + 1 >= length) return value(length - 1);
  const float fraction = position - float(i);
  // The half is added to the right sample's share first. Floats round at each addition, so another
  // order could change the result. 8 and 16 at a fraction of 0.25 give 4.5 + 6 = 10.5, cut to 10.
  return int((float(value(i + 1)) * fraction + 0.5f) + float(value(i)) * (1 - fraction));
}

TEST(kit_pyramid_down, follows_the_formula) {
  at_every_level([](ruk_cpu_column cpu) {
    dice roll;
    for (int i = 0; i < 60; i++) {
      const int widest = i % 30 == 0 ? 1100 : 70;
      const image src = random_image(roll, {roll.between(1, widest), roll.between(1, 20)});
      const float rate = i % 3 == 0 ? 2 : random_rate(roll);
      std::vector<int16_t> kernel = random_kernel(roll, roll.between(1, 5), -2);
      kernel[kernel.size() / 2] += roll.between(0, 9);  // taps that are not exact
      const float given = rate == 2 ? 2.00001f : rate;  // counts as 2, which wide rows show
      const state_owner state = make_state(src.size, given, kernel);
      const image dst = next_level(src, state);
      for (int y = 0; y < dst.size.height; y++) {
        for (int x = 0; x < dst.size.width; x++) {
          // Blends along one source row. The outer call blends two such results down the column,
          // so rows are only smoothed where they are needed.
          const auto across = [&](int row) {
            const auto pixel = [&](int column) { return smoothed(src, *state, column, row); };
            return blended(pixel, src.size.width, float(x) * rate);
          };
          // Takes away the factor of 8 with rounding: 803 gives 100 and 804 gives 101.
          const int value = (blended(across, src.size.height, float(y) * rate) + 4) >> 3;
          // Negative taps can push the model outside a byte, hence the clamp. Only sse2 has to
          // match exactly; elsewhere a difference of 1 is allowed.
          ASSERT_NEAR(dst.at(x, y), std::clamp(value, 0, 255), cpu == ruk_cpu_sse2 ? 0 : 1)
              << x << ", " << y << " at " << rate << " with " << kernel.size() << " taps";
        }
      }
    }
  });
}

TEST(kit_pyramid_down, knows_the_powers_of_two) {
  // From -127, giving 2^127, the largest power a float holds, to 149, giving its smallest positive
  // value. Those from 127 on are subnormal and would be lost if such values were flushed to zero.
  for (const int n : {-127, -1, 0, 8, 15, 126, 127, 149}) {
    EXPECT_EQ(ruk_pow2_32f(n), std::ldexp(1.0f, -n)) << n;
  }
  // One step past the range gives infinity here and 0 below. The expected values are written out
  // because INT32_MIN can't be negated in an int.
  for (const int n : {INT32_MIN, -128}) EXPECT_EQ(ruk_pow2_32f(n), INFINITY);
  for (const int n : {150, INT32_MAX}) EXPECT_EQ(ruk_pow2_32f(n), 0);
}

}  // namespace
