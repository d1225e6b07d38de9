// The box filter: its borders, roundings and work buffer.
#include <algorithm>
#include <cfenv>
#include <cmath>

#include "kit_test.h"

namespace {

// Holds the box filter to a plain reference that adds up the pixels under the mask one by one.
// Random calls pass through compare(), which works out the expected means once, runs the filter at
// each level both into a second image and in place, and leaves the verdict on a pixel to the check
// it is given. Other tests pin fixed results, buffer sizes and the order in which arguments are
// refused. Calls made through box_call get a fresh work buffer each, so no scratch data passes
// from one to the next.
constexpr int top = ruk_border_in_mem_top;
constexpr int bottom = ruk_border_in_mem_bottom;
constexpr int left = ruk_border_in_mem_left;
constexpr int right = ruk_border_in_mem_right;
constexpr int all_sides = top | bottom | left | right;

// Exactly as large as the filter asks for, so that the address sanitizer sees it overrun.
class work_buffer {
 public:
  // The size is asked for as one channel of ruk_16u whatever the element type of the call, so 8u
  // and 16s calls also run in a buffer sized for 16u. The offset is added to the allocation, which
  // keeps the end of the requested size at the end of the block.
  work_buffer(ruk_size roi, ruk_size mask, int offset) : offset(offset) {
    int size = 0;
    EXPECT_EQ(ruk_filter_box_border_get_buffer_size(roi, mask, ruk_16u, 1, &size), rukStsNoErr);
    block = static_cast<uint8_t*>(operator new(offset + size, alignment));
  }
  // Storage from the aligned operator new must go back with the same alignment, and copying is
  // deleted because two owners would free the block twice.
  ~work_buffer() { operator delete(block, alignment); }
  work_buffer(const work_buffer&) = delete;

  uint8_t* data() const { return block + offset; }

 private:
  static constexpr std::align_val_t alignment{64};
  int offset;
  uint8_t* block;
};

template <class T>
struct box_call {
  ruk_size roi;
  ruk_size mask;
  int border = ruk_border_repl;
  T value = 0;
  int buffer_offset = 0;

  ruk_status operator()(const T* src, int srcStep, T* dst, int dstStep) const {
    const work_buffer buffer(roi, mask, buffer_offset);
    return entry()(src, srcStep, dst, dstStep, roi, mask, border, &value, buffer.data());
  }
  ruk_status operator()(test_image<T>& src, test_image<T>& dst) const {
    return (*this)(src.data(), src.step(), dst.data(), dst.step());
  }

  // For images without gaps.
  std::vector<T> apart(const std::vector<T>& image) const {
    std::vector<T> result(image.size());
    const int step = roi.width * sizeof(T);
    EXPECT_EQ((*this)(image.data(), step, result.data(), step), rukStsNoErr);
    return result;
  }
  std::vector<T> in_place(std::vector<T> image) const {
    const int step = roi.width * sizeof(T);
    EXPECT_EQ((*this)(image.data(), step, image.data(), step), rukStsNoErr);
    return image;
  }

  static constexpr auto entry() {
    if constexpr (std::is_same_v<T, uint8_t>) return ruk_filter_box_border_8u_c1;
    if constexpr (std::is_same_v<T, uint16_t>) return ruk_filter_box_border_16u_c1;
    if constexpr (std::is_same_v<T, int16_t>) return ruk_filter_box_border_16s_c1;
  }
};

template <class T>
box_call<T> random_call(dice& roll, ruk_size roi, ruk_size mask) {
  const int flags = roll.between(0, 15) << 4;
  // Side flags go only with the first two kinds. A draw of 0 to 4 taken modulo 3 gives const for 0
  // and 3, repl for 1 and 4, and in_mem for 2 alone.
  const int borders[] = {ruk_border_const | flags, ruk_border_repl | flags, ruk_border_in_mem};
  return {roi, mask, borders[roll.between(0, 4) % 3], roll.any<T>(), roll.between(0, 31)};
}

// The sum under the mask of the pixel (x, y).
template <class T>
int64_t window(const box_call<T>& call, const test_image<T>& src, int x, int y) {
  const int sides = call.border == ruk_border_in_mem ? all_sides : call.border;
  // Moves a coordinate to the nearest edge, unless that side is in memory; then the limit falls
  // away and the real neighbour is read. With a length of 5, position -2 becomes 0 without the
  // flag and stays -2 with it.
  const auto nearest = [&](int position, int length, int before, int after) {
    return std::clamp(position, sides & before ? INT32_MIN : 0,
                      sides & after ? INT32_MAX : length - 1);
  };
  const bool constant = (call.border & ~all_sides) == ruk_border_const;
  int64_t sum = 0;
  // An even mask reaches one pixel further down and right than up and left: a height of 4 covers y
  // - 1 to y + 2, a height of 5 covers y - 2 to y + 2.
  for (int v = y - (call.mask.height - 1) / 2; v <= y + call.mask.height / 2; v++) {
    for (int u = x - (call.mask.width - 1) / 2; u <= x + call.mask.width / 2; u++) {
      const int column = nearest(u, call.roi.width, left, right);
      const int row = nearest(v, call.roi.height, top, bottom);
      sum += constant && (column != u || row != v) ? call.value : src.at(column, row);
    }
  }
  return sum;
}

// Calls check(mean in single precision, result, level) for every pixel, at every level. In place
// the result must be the same, but where halves round in two ways.
template <class T, class Check>
void compare(dice& roll, const box_call<T>& call, Check check) {
  const auto [width, height] = call.roi;
  const int area = call.mask.width * call.mask.height;
  test_image<T> src(roll, width, height, std::max(call.mask.width, call.mask.height) / 2);
  test_image<T> dst(roll, width, height);
  std::vector<float> means;
  for (int i = 0; i < width * height; i++) {
    means.push_back(1.0f / float(area) * float(window(call, src, i % width, i / width)));
  }
  at_every_level([&](ruk_cpu_column level) {
    const bool halves_to_even = sizeof(T) == 1 && level >= ruk_cpu_sse41 && area % 2 == 0;
    test_image<T> both = src;
    ASSERT_EQ(call(src, dst), rukStsNoErr);
    ASSERT_EQ(call(both, both), rukStsNoErr);
    for (int i = 0; i < width * height; i++) {
      const T apart = dst.at(i % width, i / width);
      const T in_place = both.at(i % width, i / width);
      ASSERT_TRUE(check(means[i], apart, halves_to_even)) << "pixel " << i << " is " << +apart;
      // Where halves go to even, an in-place result may also be the mean with its half rounded
      // away from zero; everywhere else it must equal the result written apart.
      ASSERT_TRUE(in_place == apart || (halves_to_even && check(means[i], in_place, false))) << i;
    }
    ASSERT_TRUE(dst.surroundings_are_untouched());
    ASSERT_TRUE(both.surroundings_are_untouched());
  });
}

template <class T>
void gives_the_rounded_mean() {
  const auto rounded = [](float mean, T result, bool halves_to_even) {
    return result ==
           (halves_to_even ? std::rint(mean) : std::trunc(mean + std::copysign(0.5f, mean)));
  };
  dice roll;
  for (int i = 0; i < 300 && !testing::Test::HasFailure(); i++) {
    const ruk_size roi = i % 30 == 0 ? ruk_size{roll.between(500, 1100), roll.between(1, 4)}
                                     : ruk_size{roll.between(1, 40), roll.between(1, 16)};
    // Masks of up to 16 x 16 keep the sum of 16-bit pixels at 256 * 65535 = 16776960 or less,
    // below 2^24, where a float still holds every integer.
    const int longest = i % 4 == 0 ? 16 : 5;
    const ruk_size mask = {roll.between(1, longest), roll.between(1, longest)};
    compare(roll, random_call<T>(roll, roi, mask), rounded);
  }
}

TEST(kit_box, gives_the_rounded_mean) {
  gives_the_rounded_mean<uint8_t>();
  gives_the_rounded_mean<uint16_t>();
  gives_the_rounded_mean<int16_t>();
}

template <class T>
void stays_near_the_mean() {
  // Rounding takes up to 0.5 of the tolerance, which leaves 0.25 for the error of the sum. A mask
  // of 24 x 23 can reach 552 * 65535 = 36175320, past 2^24, where floats no longer hold every
  // integer.
  const auto near = [](float mean, T result, bool) { return std::abs(result - mean) < 0.75f; };
  dice roll;
  for (int i = 0; i < 8; i++) {
    compare(roll, random_call<T>(roll, {roll.between(10, 40), roll.between(15, 35)}, {24, 23}),
            near);
  }
  compare(roll, random_call<T>(roll, {530, 5}, {520, 1}), near);
  compare(roll, random_call<T>(roll, {3, 270}, {1, 260}), near);
}

TEST(kit_box, stays_near_the_mean_where_sums_round) {
  stays_near_the_mean<uint16_t>();
  stays_near_the_mean<int16_t>();
}

// Which sums round depends on the blocks of the region, on the level and on the buffer's address.
TEST(kit_box, adds_in_the_order_of_the_level) {
  const struct {
    int buffer_offset;
    int64_t up_to_sse41, avx, avx2;  // the sum of all results
  } cases[] = {
      {0, 412730844, 412730828, 412730840},
      {12, 412730834, 412730831, 412730838},
      {1, 412730828, 412730828, 412730828},  // sums at odd addresses are added one by one
  };
  dice roll;
  std::vector<uint16_t> bright(120 * 60);
  // Values from 49152 up make each sum at least 93 * 31 * 49152 = 141705216, beyond 2^27, where
  // neighbouring floats are 16 apart, so the order of the additions shows in the results.
  for (uint16_t& value : bright) value = roll.any<uint16_t>() | 0xC000;
  at_every_level([&](ruk_cpu_column level) {
    for (const auto& c : cases) {
      const box_call<uint16_t> call = {{120, 60}, {93, 31}, ruk_border_repl, 0, c.buffer_offset};
      int64_t total = 0;
      for (uint16_t mean : call.apart(bright)) total += mean;
      EXPECT_EQ(total, level == ruk_cpu_avx2  ? c.avx2
                       : level == ruk_cpu_avx ? c.avx
                                              : c.up_to_sse41);
    }
  });
}

TEST(kit_box, keeps_white_under_a_huge_mask) {
  const std::vector<uint16_t> white(4, 65535);
  const std::vector<int16_t> highest(4, 32767);
  at_every_level([&](ruk_cpu_column) {
    EXPECT_EQ((box_call<uint16_t>{{2, 2}, {601, 601}}.apart(white)), white);
    EXPECT_EQ((box_call<int16_t>{{2, 2}, {1201, 1201}}.apart(highest)), highest);
  });
}

TEST(kit_box, rounds_halves_of_8u_by_level_and_block) {
  using image = std::vector<uint8_t>;
  const image stripes = {2, 3, 2, 3, 2, 3, 2, 3};
  at_every_level([&](ruk_cpu_column level) {
    const uint8_t half = level >= ruk_cpu_sse41 ? 2 : 3;
    const box_call<uint8_t> large = {{4, 2}, {2, 1}, ruk_border_const, 2};
    EXPECT_EQ(large.apart(stripes), image(8, half));
    // Each window holds a 2 and a 3, counting the border value, so each mean is 2.5. In place, the
    // first three pixels of a row give 3 at each level and only the last follows the level.
    EXPECT_EQ(large.in_place(stripes), (image{3, 3, 3, half, 3, 3, 3, half}));
    const box_call<uint8_t> small = {{3, 2}, {2, 1}, ruk_border_const, 3};
    EXPECT_EQ(small.in_place({2, 3, 2, 2, 3, 2}), image(6, half));
    const box_call<uint8_t> in_memory = {{3, 1}, {2, 1}, ruk_border_in_mem};
    // The fourth element is the neighbour in memory: it is read for the third pixel but not
    // written, and is 3 from the start.
    EXPECT_EQ(in_memory.in_place({2, 3, 2, 3}), image(4, 3));

    std::fesetround(FE_UPWARD);
    // The means are 763 / 3 = 254.33 and 764 / 3 = 254.67. With a mask one row high, the levels
    // from ruk_cpu_sse41 on follow the caller's upward mode; with three rows the results stay
    // rounded to nearest.
    const image upward = box_call<uint8_t>{{2, 1}, {3, 1}}.apart({254, 255});
    const image fixed = box_call<uint8_t>{{2, 1}, {3, 3}}.apart({254, 255});
    std::fesetround(FE_TONEAREST);
    EXPECT_EQ(upward, (level >= ruk_cpu_sse41 ? image{255, 255} : image{254, 255}));
    EXPECT_EQ(fixed, (image{254, 255}));
  });
}

TEST(kit_box, reads_in_place_with_the_source_step_only_under_a_large_mask) {
  using image = std::vector<uint16_t>;
  at_every_level([](ruk_cpu_column) {
    image column = {1, 2, 3, 4, 5, 6};
    EXPECT_EQ((box_call<uint16_t>{{1, 3}, {1, 1}}(column.data(), 2, column.data(), 4)),
              rukStsNoErr);
    // With a source step of one element the rows hold 1, 2 and 3. The second row's result lands on
    // the third row's source, and still the third gives 3.
    EXPECT_EQ(column, (image{1, 2, 2, 4, 3, 6}));
    image block = {1, 2, 3, 4, 5, 6};
    EXPECT_EQ((box_call<uint16_t>{{2, 3}, {1, 1}}(block.data(), 2, block.data(), 4)), rukStsNoErr);
    // A source step of 2 bytes would have given {1, 2, 2, 3, 3, 4}; the unchanged block shows that
    // the rows were read 4 bytes apart.
    EXPECT_EQ(block, (image{1, 2, 3, 4, 5, 6}));
  });
}

TEST(kit_box, stops_at_the_first_side_of_an_unknown_border) {
  const struct {
    int border;
    int mask_width;
    bool in_place;
    ruk_status status;
    // Four rows of four pixels, x where the destination changed. With a 3 x 3 mask and a separate
    // source the inner pixels come first, then top, bottom, left and right: with top and left in
    // memory the work ends at the bottom, before the left column is written.
    std::string written;
  } cases[] = {
      {2, 3, false, rukStsBorderErr, ".... .xx. .xx. ...."},
      {2 | top | left, 3, false, rukStsBorderErr, ".xx. .xx. .xx. ...."},
      {2 | top | bottom | left, 3, false, rukStsBorderErr, "xxx. xxx. xxx. xxx."},
      {2 | top | bottom, 3, true, rukStsBorderErr, ".... .... .... ...."},
      {2, 4, false, rukStsBorderErr, ".... .... .... ...."},
      {ruk_border_in_mem | top, 4, false, rukStsBorderErr, ".... .... .... ...."},
      {ruk_border_in_mem | top, 3, false, rukStsNoErr, "xxxx xxxx xxxx xxxx"},
      {3 | all_sides, 4, true, rukStsNoErr, "xxxx xxxx xxxx xxxx"},
      {0x101 | all_sides, 6, false, rukStsNoErr, "xxxx xxxx xxxx xxxx"},
  };
  at_every_level([&](ruk_cpu_column) {
    dice roll;
    for (const auto& c : cases) {
      test_image<uint16_t> src(roll, 4, 4, 3);
      test_image<uint16_t> dst(roll, 4, 4, 3);
      const test_image<uint16_t> before = dst;
      const box_call<uint16_t> call = {{4, 4}, {c.mask_width, 3}, c.border};
      EXPECT_EQ(call(c.in_place ? dst : src, dst), c.status);
      std::string written;
      for (int y = 0; y < 4; y++) {
        if (y > 0) written += ' ';
        for (int x = 0; x < 4; x++) written += dst.at(x, y) == before.at(x, y) ? '.' : 'x';
      }
      EXPECT_EQ(written, c.written) << c.border;
      EXPECT_TRUE(dst.surroundings_are_untouched());
    }
  });
}

template <class T>
void checks_in_order() {
  T image[1] = {};
  uint8_t buffer[32];
  // Several rows break two rules at once, and the expected status names the one tested first:
  // pointers, then step, region, mask size and last the missing border value.
  const struct {
    T* src;
    int step;
    ruk_size roi, mask;
    int border;
    uint8_t* buffer;
    ruk_status status;
  } calls[] = {
      {nullptr, 0, {1, 1}, {1, 1}, ruk_border_repl, buffer, rukStsNullPtrErr},
      {image, 0, {1, 1}, {1, 1}, ruk_border_repl, nullptr, rukStsNullPtrErr},
      {image, -2, {0, 1}, {1, 1}, ruk_border_repl, buffer, rukStsStepErr},
      {image, 2, {1, 0}, {0, 1}, ruk_border_repl, buffer, rukStsSizeErr},
      {image, 2, {1, 1}, {1, 0}, ruk_border_const, buffer, rukStsMaskSizeErr},
      // No call has a border value.
      {image, 2, {1, 1}, {1, 1}, ruk_border_repl, buffer, rukStsNoErr},
      {image, 2, {1, 1}, {1, 1}, ruk_border_const, buffer, rukStsNullPtrErr},
      {image, 2, {1, 1}, {1, 1}, ruk_border_const | top, buffer, rukStsNullPtrErr},
      {image,
       2,
       {1, 1},
       {1, 1},
       ruk_border_const | all_sides,
       buffer,
       std::is_same_v<T, uint16_t> ? rukStsNullPtrErr : rukStsNoErr},
  };
  at_every_level([&](ruk_cpu_column) {
    for (const auto& c : calls) {
      EXPECT_EQ(
          box_call<T>::entry()(c.src, c.step, image, 2, c.roi, c.mask, c.border, nullptr, c.buffer),
          c.status);
    }
  });
}

TEST(kit_box, checks_in_order) {
  checks_in_order<uint8_t>();
  checks_in_order<uint16_t>();
  checks_in_order<int16_t>();
}

TEST(kit_box, sizes_the_buffer) {
  const struct {
    ruk_size roi, mask;
    int type, channels;
    int answer;  // the size, or an error
  } queries[] = {
      {{100, 50}, {5, 3}, ruk_16u, 1, 27064},
      {{100, 50}, {5, 3}, ruk_32f, 3, 81584},
      {{2, 1}, {1, 1}, ruk_8u, 1, 32},
      {{4, 3}, {4, 4}, ruk_16s, 1, 740},
      {{0, 3}, {0, 3}, ruk_8u, 1, rukStsSizeErr},
      {{4, 3}, {3, 0}, ruk_8s, 1, rukStsMaskSizeErr},
      {{4, 3}, {3, 3}, ruk_8s, 2, rukStsDataTypeErr},
      {{4, 3}, {3, 3}, ruk_8u, 2, rukStsNumChannelsErr},
      {{30000, 30000}, {3, 3}, ruk_8u, 1, rukStsSizeErr},
      {{INT32_MAX, INT32_MAX}, {INT32_MAX, INT32_MAX}, ruk_8u, 4, rukStsSizeErr},
  };
  for (const auto& q : queries) {
    int size = 0;
    // One column serves both outcomes: 27064 expects status 0 and that size, while a negative
    // error expects itself as the status and a size of 0.
    EXPECT_EQ(ruk_filter_box_border_get_buffer_size(q.roi, q.mask, ruk_data_type(q.type),
                                                    q.channels, &size),
              std::min(q.answer, 0));
    EXPECT_EQ(size, std::max(q.answer, 0));
  }
  EXPECT_EQ(ruk_filter_box_border_get_buffer_size({0, 1}, {1, 1}, ruk_8u, 1, nullptr),
            rukStsNullPtrErr);
}

}  // namespace
