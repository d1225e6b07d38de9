// The sizes that the resize functions report, and what they refuse.
#include <xmmintrin.h>

#include <algorithm>

#include "kit_resize.h"

namespace {

// Each side of vga is twice that of qvga, so the rows that pair them halve or double an image
// exactly.
constexpr ruk_size vga = {640, 480}, qvga = {320, 240};
// Preset in the outputs. No expected size is negative, so an output that still holds -1 shows that
// the call stored nothing there.
constexpr int untouched = -1;

// The refused rows also pin the order of the checks. {0, -5} counts as empty before it counts as
// negative. Enlarging with ruk_interp_super and antialiasing is refused for the mode, while the
// same sizes without antialiasing are refused for the size.
TEST(kit_resize, reports_the_sizes_of_specs) {
  const struct {
    ruk_size from, to;
    int interpolation, antialiasing;
    ruk_status status;
    int spec = untouched, init = untouched;
    // Takes the value of spec unless a row gives its own, so it has to stay declared after spec.
    // One row does: doubling qvga with antialiased linear needs 13720 below level SSSE3 and 16280
    // from there on.
    int spec_from_ssse3 = spec;
  } cases[] = {
      {vga, qvga, ruk_interp_nearest, 0, rukStsNoErr, 2584, 64},
      {vga, qvga, ruk_interp_linear, 0, rukStsNoErr, 4888, 64},
      {vga, qvga, ruk_interp_cubic_bc, 0, rukStsNoErr, 12312, 2368},
      {vga, qvga, ruk_interp_lanczos, 0, rukStsNoErr, 17304, 2368},
      {vga, qvga, ruk_interp_super, 0, rukStsNoErr, 552, 64},
      {{1920, 1080}, {1280, 720}, ruk_interp_super, 0, rukStsNoErr, 568, 64},
      {vga, qvga, ruk_interp_linear, 1, rukStsNoErr, 20504, 4672},
      {qvga, vga, ruk_interp_linear, 1, rukStsNoErr, 13720, 9024, 16280},
      {{0, -5}, qvga, ruk_interp_cubic, 0, rukStsNoOperation},
      {{-1, 5}, qvga, ruk_interp_cubic, 0, rukStsSizeErr},
      {vga, qvga, ruk_interp_cubic, 0, rukStsInterpolationErr},
      {vga, qvga, 0, 0, rukStsNotSupportedModeErr},
      {vga, qvga, ruk_interp_nearest, 1, rukStsNotSupportedModeErr},
      {qvga, vga, ruk_interp_super, 1, rukStsNotSupportedModeErr},
      {qvga, vga, ruk_interp_super, 0, rukStsSizeErr},
      {{1, 9}, qvga, ruk_interp_linear, 0, rukStsSizeErr},
      {{9, 3}, qvga, ruk_interp_lanczos, 0, rukStsSizeErr},
      {vga, {INT32_MAX, 1}, ruk_interp_nearest, 0, rukStsSizeErr},
  };
  at_every_level([&](ruk_cpu_column cpu) {
    for (const auto& c : cases) {
      SCOPED_TRACE(&c - cases);
      int spec = untouched, init = untouched;
      EXPECT_EQ(
          ruk_resize_get_size_16u(c.from, c.to, c.interpolation, c.antialiasing, &spec, &init),
          c.status);
      EXPECT_EQ(spec, cpu < ruk_cpu_ssse3 ? c.spec : c.spec_from_ssse3);
      EXPECT_EQ(init, c.init);
    }
  });
  // The null outputs outrank the empty sizes, which alone would end the call with
  // rukStsNoOperation.
  EXPECT_EQ(ruk_resize_get_size_8u({}, {}, 0, 0, nullptr, nullptr), rukStsNullPtrErr);
}

// The tile of 400 columns is wider than the destination's 320 and gets a warning, yet also the
// size of the full qvga tile, 2304. The rows with a height of -1 show the order: a zero width ends
// the call first, then two channels are refused, then the negative height.
TEST(kit_resize, reports_the_sizes_of_work_buffers) {
  const struct {
    resize_method method;
    ruk_size tile;
    int channels;
    ruk_status status;
    int size = untouched;
  } cases[] = {
      {nearest, qvga, 1, rukStsNoErr, 2304},     {linear, qvga, 1, rukStsNoErr, 4864},
      {catmull_rom, qvga, 1, rukStsNoErr, 7424}, {lanczos3, qvga, 1, rukStsNoErr, 9984},
      {super, qvga, 1, rukStsNoErr, 2672},       {super, {15, 1}, 3, rukStsNoErr, 880},
      {linear, qvga, 4, rukStsNoErr, 12544},     {nearest, {400, 240}, 1, rukStsSizeWrn, 2304},
      {nearest, {0, -1}, 2, rukStsNoOperation},  {nearest, {1, -1}, 2, rukStsNumChannelsErr},
      {nearest, {1, -1}, 1, rukStsSizeErr},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    odd_buffer spec = make_spec<uint8_t>(c.method, vga, qvga);
    int size = untouched;
    EXPECT_EQ(ruk_resize_get_buffer_size(spec.data(), c.tile, c.channels, &size), c.status);
    EXPECT_EQ(size, c.size);
  }
  int size;
  // A buffer that was not set up as a spec is refused before the two channels and the negative
  // height, both of which the table shows to be faults of their own.
  EXPECT_EQ(ruk_resize_get_buffer_size(odd_buffer(256).data(), {1, -1}, 2, &size),
            rukStsContextMatchErr);
  EXPECT_EQ(ruk_resize_get_buffer_size(nullptr, {}, 1, &size), rukStsNullPtrErr);
}

TEST(kit_resize, inits_refuse_before_they_write) {
  // Refused for its mode before the source is measured, so {1, 1} gives no size error. A
  // destination with an empty side still ends the call earlier.
  constexpr resize_method lanczos4 = {ruk_interp_lanczos, 4};
  const struct {
    resize_method method;
    ruk_size from, to;
    ruk_status status;
  } cases[] = {
      {nearest, {-3, 10}, {4, 0}, rukStsNoOperation},
      {nearest, vga, {-4, 10}, rukStsSizeErr},
      {linear, {100, 1}, qvga, rukStsSizeErr},
      {catmull_rom, {3, 100}, qvga, rukStsSizeErr},
      {lanczos3, {5, 100}, qvga, rukStsSizeErr},
      {lanczos4, vga, {0, 1}, rukStsNoOperation},
      {lanczos4, {1, 1}, qvga, rukStsNotSupportedModeErr},
      {super, qvga, {320, 241}, rukStsSizeErr},
  };
  // Something to point at that is not null. One byte is enough because these calls have to return
  // before they use it.
  uint8_t byte = 0;
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    // Starts as zeros, so a refused init that stored anything else shows in the comparison with a
    // fresh vector.
    std::vector<uint8_t> spec(256);
    EXPECT_EQ(init_spec<uint8_t>(c.method, c.from, c.to, spec.data(), &byte), c.status);
    EXPECT_EQ(spec, std::vector<uint8_t>(256));
    // A null spec outranks the fault of each row, the empty destination included.
    EXPECT_EQ(init_spec<uint8_t>(c.method, c.from, c.to, nullptr, &byte), rukStsNullPtrErr);
  }
  EXPECT_EQ(init_spec<uint8_t>(catmull_rom, {}, {}, &byte, nullptr), rukStsNullPtrErr);
  EXPECT_EQ(init_spec<uint8_t>(lanczos2, {}, {}, &byte, nullptr), rukStsNullPtrErr);
}

TEST(kit_resize, inits_hide_underflow_above_level_sse2) {
  at_every_level([](ruk_cpu_column cpu) {
    // The exception flags of MXCSR are sticky, so they are cleared for each level; otherwise an
    // underflow at one would still show at the next. The other bits, such as rounding mode and
    // masks, must come back unchanged.
    const uint32_t before = _mm_getcsr() & ~_MM_EXCEPT_MASK;
    _mm_setcsr(before);
    // 1e-37 is close to the least normal float, about 1.2e-38, so multiplying it by a small weight
    // can underflow.
    make_spec<uint8_t>({ruk_interp_cubic_bc, 2, 0, 1e-37f}, {4, 4}, {9, 9});
    EXPECT_EQ(_mm_getcsr() & ~_MM_EXCEPT_MASK, before);
    EXPECT_EQ(bool(_mm_getcsr() & _MM_EXCEPT_UNDERFLOW), cpu == ruk_cpu_sse2);
  });
}

// Each call has the fault that it is refused for and, where it can, a later one too.
TEST(kit_resize, checks_calls_in_order) {
  constexpr ruk_size from = {8, 8}, to = {4, 4};
  odd_buffer no_spec(256);
  odd_buffer cubic = make_spec<uint16_t>(catmull_rom, from, to);
  // A valid spec, but of another method than the function called below. It shows that the tile's
  // position is checked before the method, and the method before the border.
  odd_buffer other = make_spec<uint16_t>(lanczos2, from, to);
  const struct {
    const uint8_t* spec;
    ruk_rect tile;
    int step, border;
    ruk_status status;
    int written = 0;
  } calls[] = {
      {nullptr, {0, 0, 0, 4}, 8, 1, rukStsNullPtrErr},
      {no_spec.data(), {0, 0, 0, -5}, 8, 1, rukStsNoOperation},
      {no_spec.data(), {0, 0, -1, 4}, 8, 1, rukStsContextMatchErr},
      {cubic.data(), {0, 0, -1, 4}, 9, 1, rukStsSizeErr},
      {cubic.data(), {4, 0, 4, 4}, 9, 1, rukStsStepErr},
      {other.data(), {4, 0, 4, 4}, 8, 1, rukStsOutOfRangeErr},
      {other.data(), {0, -1, 4, 4}, 8, 1, rukStsOutOfRangeErr},
      {other.data(), {0, 0, 4, 4}, 8, 0x08, rukStsNotSupportedModeErr},
      {cubic.data(), {0, 0, 4, 4}, 8, 0x08, rukStsBorderErr},
      {cubic.data(), {0, 0, 4, 4}, 8, 0x106, rukStsBorderErr},
      {cubic.data(), {0, 0, 4, 4}, 8, 0xF0, rukStsNotSupportedModeErr},
      {cubic.data(), {2, 1, 4, 4}, 8, 1, rukStsNoErr, 6},
      {cubic.data(), {1, 0, INT32_MAX, 4}, 8, 1, rukStsSizeWrn, 12},
  };
  const std::vector<uint16_t> src(64, 7);
  for (const auto& c : calls) {
    SCOPED_TRACE(&c - calls);
    std::vector<uint16_t> dst(16);
    // With a source step of 0 each row is the same one. The pointer starts 20 values into the 64,
    // so there are sevens on both sides of it.
    EXPECT_EQ(call_resize(catmull_rom, &src[8 * 2 + 4], 0, dst.data(), c.step, c.tile, c.border,
                          c.spec, odd_buffer(512).data()),
              c.status);
    // Filtering equal values gives 7 again, so the sevens count the stored pixels. The tile {2, 1,
    // 4, 4} is cut to the 4 by 4 destination, which leaves 2 columns by 3 rows, or 6. {1, 0,
    // INT32_MAX, 4} leaves 3 by 4, or 12, although its x plus width overflows an int.
    EXPECT_EQ(std::ranges::count(dst, 7), c.written);
  }
}

TEST(kit_resize, statuses_that_depend_on_the_level) {
  at_every_level([](ruk_cpu_column cpu) {
    // The spec is made for 8-bit pixels and used on 16-bit ones. The linear function refuses the
    // mismatch from level SSSE3 on and accepts it below.
    const auto status = [](resize_method method, ruk_rect tile) {
      const uint16_t src[4] = {};
      // Holds 2 by 2 pixels, so the tile of 3 by 3 must be cut before anything is stored, with or
      // without the warning.
      uint16_t dst[4];
      // The spec and the buffer are temporaries that live until the call has returned, so the
      // pointers into them stay valid.
      return call_resize(method, src, 4, dst, 4, tile, ruk_border_repl,
                         make_spec<uint8_t>(method, {2, 2}, {2, 2}).data(), odd_buffer(512).data());
    };
    const bool low = cpu < ruk_cpu_ssse3;
    EXPECT_EQ(status(super, {0, 0, 3, 3}), low ? rukStsSizeWrn : rukStsNoErr);
    EXPECT_EQ(status(linear, {0, 0, 2, 2}), low ? rukStsNoErr : rukStsContextMatchErr);
  });
}

}  // namespace
