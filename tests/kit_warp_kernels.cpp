// The row kernels of the warps, slot by slot, and the warps of whole images that call them.
#include <array>
#include <cmath>
#include <type_traits>

#include "kit/warp/kernel_table.h"
#include "kit_test.h"
#include "kit_warp.h"

namespace {

enum warp_kind { affine, perspective, clipped };
// The order is that of the slots in the kernel table. For the first three, 1 << method is also the
// number of taps: 1, 2 and 4.
enum interpolation { nearest, linear, cubic, catmull_rom };
enum layout_code { c1, c3, ac4, p3, c4, p4 };

struct layout {
  // The stride counts elements from one pixel to the next within a plane. It exceeds the channels
  // in ac4, whose fourth element is not warped.
  int channels, planes, stride;
};
constexpr layout layouts[] = {{1, 1, 1}, {3, 1, 3}, {3, 1, 4}, {3, 3, 1}, {4, 1, 4}, {4, 4, 1}};

template <class T>
constexpr int type_code = std::is_same_v<T, uint8_t>    ? 0
                          : std::is_same_v<T, float>    ? 1
                          : std::is_same_v<T, uint16_t> ? 2
                                                        : 3;

// An image in blocks of just its size, so that the sanitizer sees every stray access.
template <class T>
class image {
 public:
  // The planes are sized through form(), which reads `code`, so `code` must stay declared before
  // `planes`.
  image(layout_code code, ruk_size size)
      : code(code), size(size), planes(form().planes, plane(size.width * size.height * stride())) {}

  int channels() const { return form().channels; }
  int stride() const { return form().stride; }
  // In bytes, and for a single plane when there are several.
  int step() const { return size.width * stride() * int(sizeof(T)); }

  T& at(int channel, int x, int y) {
    const int offset = (y * size.width + x) * stride();
    // In a one-plane image the channel may be any element below the stride, so 3 reaches the
    // unused element of ac4.
    return form().planes == 1 ? planes[0][offset + channel] : planes[channel][offset];
  }

  void fill_with_noise(dice& roll) {
    fill([&]() -> T {
      if (std::is_integral_v<T>) return roll.any<T>();
      // Reals lie from 1 to 2 in steps of 2^-20, which a float holds exactly.
      return 1 + roll.between(0, 1 << 20) / double(1 << 20);
    });
  }

  void fill(auto value) {
    for (plane& elements : planes) {
      for (T& element : elements) element = value();
    }
  }

  // An image of one channel.
  image<T> take(int channel) {
    image<T> taken(c1, size);
    for (int y = 0; y < size.height; y++) {
      for (int x = 0; x < size.width; x++) taken.at(0, x, y) = at(channel, x, y);
    }
    return taken;
  }

  // Calls use(address) as kernels take it: of the pixels, or of the addresses of the planes.
  void give_address(auto use) {
    std::array<T*, 4> addresses = {};
    for (size_t i = 0; i < planes.size(); i++) addresses[i] = planes[i].data();
    const std::array<T*, 4> before = addresses;
    // Images with several planes pass the array of addresses itself, with null in the places left
    // over.
    use(planes.size() == 1 ? static_cast<void*>(addresses[0]) : addresses.data());
    // A kernel that advances through the planes has to work on a copy of the addresses, not on the
    // caller's array.
    EXPECT_EQ(addresses, before);
  }

  const layout_code code;
  const ruk_size size;

 private:
  using plane = std::vector<T>;
  const layout& form() const { return layouts[code]; }
  std::vector<plane> planes;
};

struct warp {
  warp_kind kind;
  interpolation method;
  double coeffs[3][3];
  ruk_rect clip;                         // where `kind` is clipped
  // Both ends of a span belong to it; a last column before the first makes the row empty.
  std::vector<ruk_warp_row_span> spans;  // from row 0 on

  bool is_outside(int x, int y) const {
    const ruk_warp_row_span span = spans[y];
    if (x < span.first || x > span.last) return true;
    // The clip rectangle is in source coordinates. Comparing a destination pixel with it is right
    // only under the identity, the one case in which this is called.
    return kind == clipped &&
           (x < clip.x || x >= clip.x + clip.width || y < clip.y || y >= clip.y + clip.height);
  }

  template <class T>
  void run(image<T>& from, image<T>& to) const {
    // The table packs six layouts to a type: 16-bit c3 is 1 + 6 * 2 = 13.
    const int form = to.code + 6 * type_code<T>;
    const int last_row = int(spans.size()) - 1;
    const int x_max = from.size.width - 1;
    const int y_max = from.size.height - 1;
    const ruk_warp_kernels& kernels = ruk_warp_kernel_table();
    from.give_address([&](void* src) {
      to.give_address([&](void* dst) {
        if (kind == affine) {
          // Each form has four slots, one for each interpolation: linear for form 13 is 1 + 4 * 13
          // = 53.
          kernels.affine[method + 4 * form](src, dst, from.step(), to.step(), 0, last_row,
                                            spans.data(), coeffs, x_max, y_max, nullptr);
        } else if (kind == perspective) {
          kernels.perspective[method + 4 * form](src, dst, from.step(), to.step(), 0, last_row,
                                                 spans.data(), coeffs, nullptr, x_max, y_max);
        } else {
          // Clipped forms have three slots, as catmull_rom is missing, so linear for form 13 is 1
          // + 3 * 13 = 40. The clip rectangle is passed by its last column and row, not by its
          // size.
          kernels.perspective_clip[method + 3 * form](
              src, dst, from.step(), to.step(), 0, last_row, spans.data(), coeffs, nullptr, clip.x,
              clip.y, clip.x + clip.width - 1, clip.y + clip.height - 1, x_max, y_max);
        }
      });
    });
  }
};

// Runs body(T(), kind, interpolation, layout) for each slot at every level.
template <class Body>
void for_every_slot(Body body) {
  const auto all_of_type = [&](auto type) {
    for (warp_kind kind : {affine, perspective, clipped}) {
      // Doubles have affine slots alone. That makes 66 slots for each of the other three types and
      // 24 for doubles, 222 at each level.
      if (kind != affine && std::is_same_v<decltype(type), double>) continue;
      for (interpolation method : {nearest, linear, cubic, catmull_rom}) {
        if (kind == clipped && method == catmull_rom) continue;
        for (layout_code code : {c1, c3, ac4, p3, c4, p4}) {
          SCOPED_TRACE(testing::Message()
                       << "type " << type_code<decltype(type)> << " kind " << kind
                       << " interpolation " << method << " layout " << code);
          body(type, kind, method, code);
        }
      }
    }
  };
  at_every_level([&](ruk_cpu_column) {
    all_of_type(uint8_t());
    all_of_type(float());
    all_of_type(uint16_t());
    all_of_type(double());
  });
}

TEST(kit_warp_kernels, every_slot_warps_its_channels_and_nothing_else) {
  dice roll;
  for_every_slot([&]<class T>(T, warp_kind kind, interpolation method, layout_code code) {
    const bool is_real = std::is_floating_point_v<T>;
    const double tolerance = !is_real ? 1 : sizeof(T) == 4 ? 1e-5 : 1e-13;
    for (bool is_identity : {true, false}) {
      // Four pixels along each axis are the least that four taps need. Now and then a row gets 500
      // more columns.
      const ruk_size size = {roll.between(4, 30) + 500 * !roll.between(0, 20), roll.between(4, 9)};
      warp call = {kind, method, {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, {1, 2, size.width - 2, 2}, {}};
      if (!is_identity) {
        const double turn = roll.between(-100, 100) / 1e4;
        // Shrinking to 0.8 with a shift of 0.1 to 0.5 keeps every position in the source. With 4
        // columns the last maps to at most 2.4 + 0.03 + 0.5 = 2.93 while there are 4 rows, below
        // 3.
        call.coeffs[0][0] = call.coeffs[1][1] = 0.8;
        call.coeffs[0][1] = turn;
        call.coeffs[0][2] = call.coeffs[1][2] = roll.between(100, 500) / 1e3;
        if (kind != affine) call.coeffs[2][0] = turn / 100;
      }
      for (int y = 0; y < size.height; y++) {
        const int first = roll.between(0, size.width - 1);
        // The last column may be first - 1, which gives a row with nothing to write.
        call.spans.push_back({first, roll.between(first - 1, size.width - 1)});
      }

      image<T> src(code, size);
      image<T> dst(code, size);
      src.fill_with_noise(roll);
      dst.fill_with_noise(roll);
      image<T> before = dst;
      call.run(src, dst);

      // Counting to the stride takes in the fourth element of ac4, and counting to the channels
      // takes in separate planes.
      for (int c = 0; c < src.stride() || c < src.channels(); c++) {
        image<T> alone = before.take(c);
        image<T> from = src.take(c);
        // The one-channel slot serves as the reference for the others. An element that is no
        // channel is not warped, so `alone` keeps its old content and demands the same of `dst`.
        if (c < src.channels()) call.run(from, alone);
        for (int y = 0; y < size.height; y++) {
          for (int x = 0; x < size.width; x++) {
            ASSERT_NEAR(dst.at(c, x, y), alone.at(0, x, y), tolerance) << x << ", " << y;
            if (!is_identity) continue;
            if (c >= src.channels() || call.is_outside(x, y)) {
              ASSERT_EQ(dst.at(c, x, y), before.at(c, x, y)) << x << ", " << y;
            } else {
              // Under the identity integers have to be exact copies, while reals may differ in
              // their last digits.
              ASSERT_NEAR(dst.at(c, x, y), src.at(c, x, y), is_real ? tolerance : 0)
                  << x << ", " << y;
            }
          }
        }
      }
    }
  });
}

// Results by level: sse2, sse3, ssse3 and sse41, avx, avx2.
using by_level = std::array<double, 5>;
constexpr by_level always(double value) { return {value, value, value, value, value}; }
constexpr by_level from_sse3(double sse2, double others) {
  return {sse2, others, others, others, others};
}
constexpr by_level from_ssse3(double lower, double others) {
  return {lower, lower, others, others, others};
}

// Fills the destination before each call; no example computes it, so finding it means that the
// pixel was skipped.
constexpr double unwritten = 77;
const std::vector<double> pattern;  // stands for a source that tells orders of addition apart

// The same position can give other last digits when the kernel takes two pixels at once, so an
// example can ask for either pixel of a span of two.
enum place { single, first_of_two, second_of_two };

struct example {
  warp_kind kind;
  interpolation method;
  std::vector<layout_code> layouts;
  std::vector<double> rows;  // four columns; the last row is repeated
  double x, y;               // the source position; in an affine warp, the next is a column on
  by_level expected;
  int channel = 0;
  place in_span = single;
};

template <class T>
void check(const std::vector<example>& examples) {
  at_every_level([&](ruk_cpu_column cpu) {
    // Turns the seven levels into the five columns of by_level; the third, fourth and fifth levels
    // share one.
    const int level = std::array{0, 1, 2, 2, 2, 3, 4}[cpu];
    for (const example& e : examples) {
      for (layout_code code : e.layouts) {
        const bool is_pattern = e.rows.empty();
        const ruk_size size = is_pattern ? ruk_size{8, 7} : ruk_size{4, 6};
        image<T> src(code, size);
        for (int i = 0; i < size.width * size.height; i++) {
          const int x = i % size.width;
          const int y = i / size.width;
          // Rows past the last one given repeat it, so four values describe a source that varies
          // along x alone.
          const int last_row = int(e.rows.size()) / 4 - 1;
          for (int c = 0; c < src.channels(); c++) {
            // The pattern gives (74 + 61 + 11) % 101 = 45 at (2, 1).
            src.at(c, x, y) = T(is_pattern ? (37 * x + 61 * y + 11) % 101
                                           : e.rows[std::min(y, last_row) * 4 + x]);
          }
        }
        const int length = e.in_span == single ? 1 : 2;
        image<T> dst(code, {length, 1});
        dst.fill([] { return T(unwritten); });
        // The clip rectangle is the whole 4 x 6 source. It would cut the larger pattern source,
        // but no clipped example uses that one.
        warp call = {e.kind, e.method, {}, {0, 0, 4, 6}, {{0, length - 1}}};
        // Without this step both pixels of a perspective span have the same position, so a
        // difference between them comes from their place in the span.
        call.coeffs[0][0] = e.kind == affine;
        call.coeffs[0][2] = e.x;
        call.coeffs[1][2] = e.y;
        call.coeffs[2][2] = 1;
        call.run(src, dst);
        // The expected value is rounded to T and compared exactly, so its digits name one
        // particular float or double.
        EXPECT_EQ(dst.at(e.channel, e.in_span == second_of_two, 0), T(e.expected[level]))
            << "example " << &e - examples.data() << ", layout " << code;
      }
    }
  });
}

TEST(kit_warp_kernels, rounds_bytes_as_each_level_does) {
  // Halfway between the fours the Catmull-Rom weights are -1/16, 9/16, 9/16 and -1/16. The sum is
  // 4.5, which shows which way a level rounds a half.
  const std::vector<double> bump = {0, 4, 4, 0};
  // At 2^-6 across and 2^-14 short of the second row the exact value is 100 - 2^-20; cutting off
  // the fraction would give 99.
  const std::vector<double> dent = {100, 99, 0, 0, 100, 100, 0, 0};
  const std::vector<double> nines = {9, 9, 9, 9};
  // A linear mix of 0 and 255 at 0.5 is 127.5, so 128 and 127 tell the roundings apart. Positions
  // outside the source are extrapolated in some slots: at -0.25, 100 and 200 give 125 - 50 = 75.
  check<uint8_t>({
      {affine, nearest, {c3, p4}, {0, 1, 2, 3}, 1.5, 0, always(2)},
      {perspective, nearest, {c3, p4}, {0, 1, 2, 3}, 0.5, 0, from_sse3(1, 0)},
      {affine, linear, {c3, ac4, p3, c4}, {0, 255, 0, 0}, 0.5, 0, always(128)},
      {affine, linear, {c3, p3}, {0, 1, 0, 0}, 0.5 - 0x1p-20, 0, from_sse3(0, 1)},
      {perspective, linear, {c3, p3}, {0, 255, 0, 0}, 0.5, 0, from_sse3(128, 127)},
      {perspective, linear, {c4, p4}, {100, 200, 0, 0}, -0.25, 0, always(75)},
      {perspective, linear, {c1, c3}, dent, 0x1p-6, 1 - 0x1p-14, always(100)},
      {affine, cubic, {c3, p3}, {0, 0, 255, 255}, 1.33203125, 1, from_sse3(82, 81)},
      {perspective, cubic, {c3}, nines, NAN, 0, from_sse3(0, unwritten)},
      {affine, catmull_rom, {c1, c3, p3}, bump, 1.5, 2, from_ssse3(5, 4)},
      {perspective, catmull_rom, {c1, c3, p3}, bump, 1.5, 2, from_ssse3(5, 4)},
      {perspective, catmull_rom, {c1, c3, p3}, bump, 1.5, 0, always(5)},
      {perspective, catmull_rom, {c1, c3}, nines, NAN, 0, always(0)},
      {perspective, catmull_rom, {c1}, nines, -1.01, 0, from_ssse3(9, unwritten)},
  });
}

TEST(kit_warp_kernels, rounds_16u_as_each_level_does) {
  // With both fractions at 0.17578125 the exact sum is about 661.49995. It should round to 661,
  // but the one-channel slot carries enough float error from sse3 on to give 662.
  const std::vector<double> corners = {726, 709, 0, 0, 243, 983, 0, 0};
  // The lower row gives 7 - 5 * 0.4 = 5 and a tenth of it is 0.5, again a half.
  const std::vector<double> steep = {0, 0, 0, 0, 7, 2, 0, 0};
  // Here the sum is 5 * 0.3 = 1.5, whose rounding depends on the level and on the pixel's place in
  // its pair.
  const std::vector<double> flat = {0, 0, 0, 0, 5, 5, 0, 0};
  // Column 4 lies one past the end, so the cubic continues the ramp to 500. From sse3 on the
  // perspective slot leaves such a pixel unwritten.
  const std::vector<double> ramp = {100, 200, 300, 400};
  const std::vector<double> stairs = {10, 10, 10, 10, 20, 20, 20, 20, 30, 30, 30, 30};
  constexpr double both = 0.17578125;
  // The largest float below 2, so adding anything to it or rounding it easily reaches the next
  // row.
  constexpr double below_two = 2 - 0x1p-23;
  check<uint16_t>({
      {affine, linear, {c1, c3}, {1, 2, 0, 0}, 0.5, 0, from_sse3(1, 2)},
      {affine, linear, {c1}, corners, both, both, from_sse3(661, 662)},
      {affine, linear, {c3, ac4, p3, c4, p4}, corners, both, both, always(661)},
      {clipped, linear, {c1}, steep, 0.4, 0.1, from_sse3(0, 1)},
      {clipped, linear, {c3, p3}, steep, 0.4, 0.1, always(0)},
      {perspective, linear, {c1}, steep, 0.4, 0.1, always(0)},
      {perspective, linear, {c1}, flat, 0.1, 0.3, from_sse3(1, 2), 0, first_of_two},
      {perspective, linear, {c1}, flat, 0.1, 0.3, always(1), 0, second_of_two},
      {clipped, linear, {c1}, flat, 0.1, 0.3, from_sse3(1, 2), 0, second_of_two},
      {affine, cubic, {c1, c3, p3}, {0, 3, 5, 0}, 1.5, 1, from_sse3(5, 4)},
      {affine, cubic, {c1, c3}, ramp, 4, 1, always(500)},
      {perspective, cubic, {c1}, ramp, 4.01, 1, from_sse3(501, unwritten)},
      {perspective, cubic, {c1}, {0, 0, 0, 65535}, 102, 1, from_sse3(65535, unwritten)},
      {perspective, catmull_rom, {c1, c3}, stairs, 1, below_two, always(30)},
      {perspective, catmull_rom, {c1, c3}, stairs, 0, below_two, from_ssse3(30, 20)},
      {perspective, catmull_rom, {c1}, ramp, -1, 0, always(200)},
  });
}

TEST(kit_warp_kernels, adds_floats_in_the_order_of_each_level) {
  // At column 3 the weight of the last pixel is 1. In floats 1 + (2^-30 - 1) * 1 gives 0, since
  // the difference rounds to -1, while 1 * 0 + 2^-30 * 1 keeps the small value.
  const std::vector<double> small = {0, 0, 1, 0x1p-30};
  // These lie below the smallest normal float, about 1.2e-38, and show whether a level keeps such
  // values or turns them into 0.
  const std::vector<double> tiny = {1e-39, 1e-39, 1e-39, 1e-39};
  // The two lowest levels share a fixed result, and avx shares that of ssse3.
  const auto from_avx2 = [](double ssse3, double avx2) {
    return by_level{7.92086935, 7.92086935, ssse3, ssse3, avx2};
  };
  // Spelled out in full because avx agrees with avx2 here, not with ssse3 as from_avx2 assumes.
  const by_level beside_border = {54.4176979, 54.4176979, 54.4176903, 54.4176941, 54.4176941};
  check<float>({
      {affine, linear, {c1}, small, 3, 0, always(0x1p-30)},
      {affine, linear, {c3, p3}, small, 3, 0, from_sse3(0x1p-30, 0)},
      {perspective, linear, {c4}, {0, 0, 10, 20}, 3.5, 0, from_sse3(20, 25)},
      {affine, cubic, {c1, c3}, pattern, 2.9, 2.1, from_sse3(31.9404125, 31.9404202)},
      {affine, cubic, {c1}, {1000, 7, 11, 500}, 3, 1, from_sse3(500, 499.99993896484375)},
      {affine, catmull_rom, {c1}, pattern, 2.9, 2.7, from_avx2(7.92086554, 7.92086744)},
      {affine, catmull_rom, {c3}, pattern, 2.9, 2.7, from_avx2(7.92086601, 7.92086601)},
      {affine, catmull_rom, {c4}, pattern, 2.9, 2.7, from_avx2(7.92086601, 7.92086649)},
      {affine,
       catmull_rom,
       {c1},
       pattern,
       2.9,
       2.7,
       from_avx2(7.92086554, 7.92086697),
       0,
       first_of_two},
      {affine,
       catmull_rom,
       {c3},
       pattern,
       2.9,
       2.7,
       from_avx2(7.92086601, 7.92086649),
       0,
       first_of_two},
      {affine, catmull_rom, {c1}, pattern, 0.3, 2.1, beside_border, 0, second_of_two},
      {perspective, catmull_rom, {c1, c3}, tiny, 1, 1, from_ssse3(0, 1e-39)},
      {perspective, catmull_rom, {c1, c3}, tiny, 1, 0, always(0)},
  });
}

TEST(kit_warp_kernels, adds_doubles_in_the_order_of_each_level) {
  // At 0.3 the sum 0.1 * 0.7 + 0.8 * 0.3 is 0.31 on paper. The two expected doubles, 0.31 and the
  // one just above it, depend on the order of the steps.
  const std::vector<double> uneven = {0.1, 0.8, 0, 0};
  constexpr double rounded = 0.31000000000000005;
  // Only the result of avx2 varies in most examples; `lower` changes for planes, whose two lowest
  // levels end in another digit.
  const auto cubic_sum = [](double avx2, double lower = 7.6065147500000023) {
    return by_level{lower, lower, 7.6065147500000121, 7.6065147500000121, avx2};
  };
  const auto smooth_sum = [](double ssse3, double avx2) {
    return by_level{11.170616000000001, 11.170616000000001, ssse3, ssse3, avx2};
  };
  // Named by what shares a vector: one channel alone, channels in pairs, and the third channel,
  // which differs between a stride of 3 and one of 4.
  const by_level smooth_c1 = smooth_sum(11.170615999999997, 11.170616000000004);
  const by_level smooth_paired = smooth_sum(11.170615999999992, 11.170615999999999);
  const by_level smooth_last_of_3 = smooth_sum(11.170615999999992, 11.170616000000006);
  const by_level smooth_last_of_ac4 = smooth_sum(11.170615999999992, 11.170616000000003);
  check<double>({
      {affine, nearest, {c1, c4}, {0, 1, 2, 3}, 0.5, 0, from_ssse3(1, 0)},
      {affine, linear, {c1, p3, p4}, uneven, 0.3, 0, always(rounded)},
      {affine, linear, {c3, ac4, c4}, uneven, 0.3, 0, {rounded, rounded, rounded, rounded, 0.31}},
      {affine, linear, {c3, ac4}, uneven, 0.3, 0, always(rounded), 2},
      {affine, linear, {c1}, {0, 0, 0, 1}, 2.99999995, 0, from_ssse3(1, 2.99999995 - 2)},
      {affine, cubic, {c1}, pattern, 2.9, 2.9, cubic_sum(7.6065147500000077)},
      {affine, cubic, {p3}, pattern, 2.9, 2.9, cubic_sum(7.6065147500000077, 7.6065147500000014)},
      {affine, cubic, {c3}, pattern, 2.9, 2.9, cubic_sum(7.6065147500000103)},
      {affine, cubic, {c3}, pattern, 2.9, 2.9, cubic_sum(7.6065147500000085), 2},
      {affine, catmull_rom, {c1}, pattern, 2.9, 2.6, smooth_c1},
      {affine, catmull_rom, {c3, c4}, pattern, 2.9, 2.6, smooth_paired},
      {affine, catmull_rom, {c3}, pattern, 2.9, 2.6, smooth_last_of_3, 2},
      {affine, catmull_rom, {ac4}, pattern, 2.9, 2.6, smooth_last_of_ac4, 2},
  });
}

// What lies above the source repeats its first row, whatever the memory holds there.
TEST(kit_warp_kernels, a_clip_rectangle_may_begin_before_the_source) {
  constexpr int width = 32;
  std::vector<uint8_t> memory(5 * width);
  // The row of 200 lies in memory just above the source, whose four rows are 0. A kernel that
  // reads the row at y = -1 instead of repeating row 0 brings 200 into the result.
  std::fill_n(memory.begin(), width, 200);
  const double one_row_up[3][3] = {{1, 0, 0}, {0, 1, -1}, {0, 0, 1}};
  const ruk_warp_row_span whole_row = {0, width - 1};
  at_every_level([&](ruk_cpu_column) {
    std::vector<uint8_t> dst(width, 7);
    // The clip rectangle spans rows -2 to 3, so the position at y = -1 is inside it and the pixel
    // has to be written: the 7 becomes 0.
    ruk_warp_kernel_table().perspective_clip[linear](&memory[width], dst.data(), width, width, 0, 0,
                                                     &whole_row, one_row_up, nullptr, 0, -2,
                                                     width - 1, 3, width - 1, 3);
    EXPECT_EQ(dst, std::vector<uint8_t>(width));
  });
}

// Every pixel comes from (2, 2), but for that of column 20, whose position is 0 / 0.
TEST(kit_warp_kernels, a_pixel_without_a_position_keeps_its_value) {
  for_every_slot([]<class T>(T, warp_kind kind, interpolation method, layout_code code) {
    if (kind != clipped) return;
    // Column 0 gives -40 / -20 and column 39 gives 38 / 19, both 2, with divisors of opposite
    // sign.
    const warp call = {
        kind, method, {{2, 0, -40}, {2, 0, -40}, {1, 0, -20}}, {0, 0, 6, 6}, {{0, 39}}};
    image<T> src(code, {6, 6});
    image<T> dst(code, {40, 1});
    src.fill([] { return T(9); });
    dst.fill([] { return T(7); });
    call.run(src, dst);
    for (int c = 0; c < src.channels(); c++) {
      EXPECT_NEAR(dst.at(c, 0, 0), 9, 1e-5);
      EXPECT_EQ(dst.at(c, 20, 0), 7);
      EXPECT_NEAR(dst.at(c, 39, 0), 9, 1e-5);
    }
  });
}

TEST(kit_warp_kernels, no_coefficients_lead_out_of_the_source) {
  constexpr double wild[] = {0, 1, -1, 0.3, 1e-9, 1e9, -1e19, 1e300, INFINITY, -INFINITY, NAN};
  dice roll;
  for_every_slot([&]<class T>(T, warp_kind kind, interpolation method, layout_code code) {
    for (int i = 0; i < 20; i++) {
      // The smallest source each interpolation is given here: catmull_rom is run even on a single
      // pixel, where linear gets 2 and cubic 4 along each axis.
      const int least = method == linear ? 2 : method == cubic ? 4 : 1;
      const ruk_size size = {roll.between(least, 6), roll.between(least, 6)};
      const ruk_point corner = {roll.between(0, size.width - 1), roll.between(0, size.height - 1)};
      const int excess = 9 * roll.between(0, 1);
      // Without excess the rectangle is one column wide and ends at the last source row. With it,
      // both ends reach beyond the source, so clipping alone does not keep the taps inside.
      const ruk_size clip = {1 + excess, size.height - corner.y + excess};
      warp call = {kind, method, {}, {corner.x, corner.y, clip.width, clip.height}, {}};
      for (auto& row : call.coeffs) {
        for (double& entry : row) entry = wild[roll.between(0, std::size(wild) - 1)];
      }
      call.spans.assign(3, {0, 4});
      image<T> src(code, size);
      image<T> dst(code, {5, 3});
      // No values are compared: the images are blocks of just their size, so a stray read or write
      // shows up under the sanitizer.
      call.run(src, dst);
    }
  });
}

// A warp of a 28 x 24 image that turns it a little. One edge of its outline is slanted, the right
// one, and the region cuts that at both ends.
struct whole_warp {
  static constexpr ruk_size src_size = {28, 24};
  static constexpr ruk_rect dst_roi = {2, 4, 24, 10};
  static constexpr double dst_quad[4][2] = {{3, 1}, {22, 1}, {18, 17}, {3, 17}};
  // The edge runs from (22, 1) to (18, 17), a quarter of a pixel to the left with each row: 21.25
  // in row 4 and 21 in row 5.
  static double right_edge(int y) { return 22 - (y - 1) / 4.0; }

  bool is_affine, by_corners;
  // The warps count forms in steps of eight for each type, unlike the kernel table, which counts
  // in sixes.
  int form;
  int taps;  // which is the code of the interpolation
  ruk_rect src_roi = {0, 0, 28, 24};
  double back[2][3] = {{0.9, 0.13, 4.3705}, {-0.11, 0.93, 5.2105}};

  std::array<double, 2> source(double x, double y) const {
    const auto row = [&](int i) { return back[i][0] * x + back[i][1] * y + back[i][2]; };
    return {row(0), row(1)};
  }

  ruk_status run(const void* src, int src_step, void* dst, int dst_step) const {
    const int interpolation = int(taps | ruk_interp_smooth_edge);
    if (by_corners) {
      double src_quad[4][2];
      for (int i = 0; i < 4; i++) {
        // The source corners come from the same motion as the coefficients, so both ways of
        // calling must give the same pixels inside the quadrangle.
        std::ranges::copy(source(dst_quad[i][0], dst_quad[i][1]), src_quad[i]);
      }
      const auto& warp = is_affine ? ruk_warp_affine_quad : ruk_warp_perspective_quad;
      return warp(src, src_size, src_step, src_roi, src_quad, dst, dst_step, dst_roi, dst_quad,
                  form, interpolation);
    }
    double coeffs[3][3] = {{}, {}, {0, 0, 1}};
    // Fills the first two rows and leaves 0, 0, 1 in the third, so the perspective warps get an
    // affine motion.
    std::memcpy(coeffs, back, sizeof back);
    const auto& warp = is_affine ? ruk_warp_affine_back : ruk_warp_perspective_back;
    return warp(src, src_size, src_step, src_roi, dst, dst_step, dst_roi, form, coeffs,
                interpolation);
  }

  bool writes(int x, int y) const {
    const auto is_in = [](ruk_rect roi, double x, double y) {
      return x >= roi.x && x <= roi.x + roi.width - 1 && y >= roi.y && y <= roi.y + roi.height - 1;
    };
    const auto [from_x, from_y] = source(x, y);
    // The top and bottom of the quadrangle, rows 1 and 17, lie outside the region's rows 4 to 13,
    // so its two sides are all that needs checking.
    const bool is_covered = !by_corners || (x >= 3 && x <= right_edge(y));
    return is_covered && is_in(dst_roi, x, y) && is_in(src_roi, from_x, from_y);
  }

  // Whether the slanted edge passes between the pixel and its left neighbour.
  bool smooths(int x, int y) const {
    const bool is_clipped = src_roi.width < src_size.width;
    // In row 4 the edge is at 21.25, so pixel 22 lies 0.75 beyond it and is smoothed. In row 5 it
    // is at 21, and pixel 22, a full pixel away, is left alone.
    const double beyond = x - right_edge(y);
    return by_corners && !is_clipped && beyond > 0 && beyond < 1 && writes(x - 1, y);
  }
};

template <class T>
void expect_warped(const whole_warp& warp, image<T>& src, image<T>& before, image<T>& dst) {
  const bool is_real = std::is_floating_point_v<T>;
  const double tolerance = sizeof(T) == sizeof(float) ? 1e-5 : 1e-13;
  // Reals are not cut off at the top, whereas integers saturate.
  const double highest = is_real ? INFINITY : double(std::numeric_limits<T>::max());
  for (int c = 0; c < src.stride() || c < src.channels(); c++) {
    const auto pixel = [&](int x, int y) { return double(src.at(c, x, y)); };
    for (int y = 0; y < dst.size.height; y++) {
      for (int x = 0; x < dst.size.width; x++) {
        const double found = dst.at(c, x, y);
        if (warp.writes(x, y) && c < src.channels()) {
          const auto [from_x, from_y] = warp.source(x, y);
          const double exact = interpolated(src.size, pixel, from_x, from_y, warp.taps);
          ASSERT_NEAR(found, std::clamp(exact, 0.0, highest), is_real ? tolerance : 1.4);
        } else if (warp.smooths(x, y)) {
          const double beyond = x - warp.right_edge(y);
          // The farther the pixel lies beyond the edge, the more it keeps: at 0.75 it takes a
          // quarter of its left neighbour. The fourth element of ac4 is mixed too, although it is
          // not warped inside. The neighbour is taken as found, since it was checked one step
          // before.
          const double mixed = beyond * before.at(c, x, y) + (1 - beyond) * dst.at(c, x - 1, y);
          ASSERT_NEAR(found, mixed, is_real ? tolerance : 0.501);
        } else {
          ASSERT_EQ(found, before.at(c, x, y)) << "channel " << c << " at " << x << ", " << y;
        }
      }
    }
  }
}

TEST(kit_warp_forms, every_form_is_warped_whole) {
  dice roll;
  for_every_slot([&]<class T>(T, warp_kind kind, interpolation method, layout_code code) {
    if (method == catmull_rom) return;  // which no warp offers
    image<T> src(code, whole_warp::src_size);
    image<T> before(code, {30, 16});
    src.fill_with_noise(roll);
    before.fill_with_noise(roll);
    for (bool by_corners : {true, false}) {
      // The shift turns nearest, linear and cubic into the codes 1, 2 and 4.
      whole_warp warp = {kind == affine, by_corners, code + 8 * type_code<T>, 1 << method};
      // There is no separate warp for the clipped slots; a source region narrower than the image
      // takes their place here.
      if (kind == clipped) warp.src_roi.width = 20;
      image<T> dst = before;
      src.give_address([&](void* from) {
        dst.give_address(
            [&](void* to) { EXPECT_EQ(warp.run(from, src.step(), to, dst.step()), rukStsNoErr); });
      });
      ASSERT_NO_FATAL_FAILURE(expect_warped(warp, src, before, dst)) << "by corners " << by_corners;
    }
  });
}

TEST(kit_warp_forms, refuses_unknown_forms_and_missing_planes) {
  at_every_level([](ruk_cpu_column) {
    // Even kinds are affine, and the first two are given by corners, so the four values cover
    // every pair.
    for (int kind = 0; kind < 4; kind++) {
      whole_warp warp = {kind % 2 == 0, kind / 2 == 0, 0, ruk_interp_linear};
      // The zero row makes the motion singular, so the expected statuses also show that form,
      // interpolation and planes are judged before the geometry.
      std::ranges::fill(warp.back[1], 0);  // a flaw that is found later
      uint8_t pixel;
      // Each type has six forms out of eight, so 6, 7 and 14 fall in gaps. The affine warps stop
      // before 32; the perspective ones stop before 24, where doubles begin. One byte will do as
      // an image because a refused call reads nothing.
      for (int form : {-1, -8, 6, 7, 14, warp.is_affine ? 32 : 24, 40, INT32_MIN, INT32_MAX}) {
        warp.form = form;
        EXPECT_EQ(warp.run(&pixel, 30, &pixel, 30), rukStsBadArgErr) << "form " << form;
      }
      warp.taps = ruk_interp_linear_half_up;
      for (int form : {1, 4, 8, 16}) {
        warp.form = form;
        EXPECT_EQ(warp.run(&pixel, 30, &pixel, 30), rukStsInterpolationErr) << "form " << form;
      }
      for (int planes : {3, 4}) {
        warp.form = planes == 3 ? p3 : p4;
        // Counts through the source planes and then the destination planes, leaving out one
        // address each time: six calls for three planes and eight for four.
        for (int missing = 0; missing < 2 * planes; missing++) {
          void* addresses[2][4] = {};
          for (int i = 0; i < 2 * planes; i++) {
            if (i != missing) addresses[i / planes][i % planes] = &pixel;
          }
          // Set anew each time, because the end of the loop leaves an invalid code behind.
          warp.taps = ruk_interp_linear;
          EXPECT_EQ(warp.run(addresses[0], 30, addresses[1], 30), rukStsNullPtrErr) << missing;
          // With both flaws present the interpolation is the one reported, so it is checked before
          // the planes.
          warp.taps = 3;
          EXPECT_EQ(warp.run(addresses[0], 30, addresses[1], 30), rukStsInterpolationErr);
        }
      }
    }
  });
}

}  // namespace
