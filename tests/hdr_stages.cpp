// The pixel stages of HDR on the processor, against plain statements of their arithmetic.
#include <bit>
#include <cmath>
#include <functional>
#include <numeric>

#include "hdr/chroma_blend.h"
#include "hdr/deghost.h"
#include "hdr/deghost_loops.h"
#include "hdr/instance.h"
#include "hdr/luma_blend.h"
#include "hdr/noise_levels.h"
#include "hdr/shoulder.h"
#include "hdr/uneven_light.h"
#include "library_test.h"
#include "registration/gaussian_pyramid.h"
#include "util/color_planes.h"
#include "util/plane_ops.h"

namespace {

using triple = std::array<int, 3>;

int rne(float value) { return int(std::nearbyint(value)); }
int byte(int value) { return std::clamp(value, 0, 255); }
int shifted(int value, int shift) { return qz_lx_round_shift(value, shift); }

// Beyond its sides an image shows its nearest sample.
struct image {
  int width, height;
  std::vector<int> samples;

  template <class Rule>
  image(int width, int height, Rule rule) : width(width), height(height) {
    for (int i = 0; i < width * height; i++) samples.push_back(rule(i % width, i / width));
  }
  image(plane<const uint8_t> from)
      : image(from.width, from.height, [&](int x, int y) { return from[y][x]; }) {}

  int operator()(int x, int y) const {
    return samples[std::clamp(y, 0, height - 1) * width + std::clamp(x, 0, width - 1)];
  }
};

struct picture {
  image y, u, v;
  picture(const qz_frame& frame)
      : y(planes_of(frame).y), u(planes_of(frame).u), v(planes_of(frame).v) {}

  triple rgb(int column, int row, float strength = 1) const {
    const float luma = y(column, row);
    const float cb = (u(column >> 1, row >> 1) - 128) * strength;
    const float cr = (v(column >> 1, row >> 1) - 128) * strength;
    return {byte(rne(1.402f * cr + luma)), byte(rne((-0.344136f * cb + luma) + -0.714136f * cr)),
            byte(rne(luma + 1.772f * cb))};
  }
};

template <class Value>
int weighted(const std::array<Value, 3>& rgb, float r, float g, float b) {
  return rne(r * rgb[0] + g * rgb[1] + b * rgb[2]);
}

template <class Rule>
int block_mean(int x, int y, Rule at) {
  return byte(rne(
      (at(2 * x, 2 * y) + at(2 * x + 1, 2 * y) + at(2 * x, 2 * y + 1) + at(2 * x + 1, 2 * y + 1)) *
      0.25f));
}

// A sample of plane 0, 1 or 2 of the picture whose pixels are rgb(x, y).
template <class Rgb>
int yuv_sample(int channel, int x, int y, Rgb rgb) {
  if (channel == 0) return byte(weighted(rgb(x, y), 0.299f, 0.587f, 0.114f));
  return block_mean(x, y, [&](int column, int row) {
    return 128 + (channel == 1 ? weighted(rgb(column, row), -0.168736f, -0.331264f, 0.5f)
                               : weighted(rgb(column, row), 0.5f, -0.418688f, -0.081312f));
  });
}

template <class Rule>
void expect_planes(const qz_frame& frame, Rule sample) {
  for (int channel = 0; channel < 3; channel++) {
    const image made(planes_of(frame)[channel]);
    const image expected(made.width, made.height,
                         [&](int x, int y) { return sample(channel, x, y); });
    EXPECT_TRUE(made.samples == expected.samples)
        << frame.width << " x " << frame.height << ", plane " << channel;
  }
}

test_frame planar(dice& roll, ruk_size size) {
  return {roll, size.width, size.height, size.width + roll.between(0, 9), qz_frame_format_yuv420};
}

qz_lx_hdr_config default_config() {
  qz_lx_hdr_config config;
  qz_lx_hdr_init_config_v2(&config);
  qz_lx_hdr_tune({}, config);
  return config;
}

TEST(hdr_stages, colours_are_converted_in_single_precision) {
  with_both_builds([] {
    dice roll;
    for (const ruk_size size : {ruk_size{2, 2}, {34, 4}, {318, 100}}) {
      const test_frame frame = planar(roll, size), back = planar(roll, size);
      const picture source(frame);
      const test_plane r(roll, size.width, size.height), g(roll, size.width, size.height),
          b(roll, size.width, size.height);
      qz_lx_yuv420_to_rgb_sse(planes_of(frame), {r, g, b});
      const auto rgb = [&](int x, int y) { return triple{r[y][x], g[y][x], b[y][x]}; };
      for (int y = 0; y < size.height; y++) {
        for (int x = 0; x < size.width; x++) ASSERT_EQ(rgb(x, y), source.rgb(x, y));
      }
      qz_lx_rgb_to_yuv420_sse({r, g, b}, planes_of(back));
      expect_planes(back,
                    [&](int channel, int x, int y) { return yuv_sample(channel, x, y, rgb); });
    }
  });
}

// Deghosting --------------------------------------------------------------------------------------

struct plain_deghost {
  static constexpr int border = 12;  // of the maps

  picture reference, other;
  const qz_lx_deghost_params& params;
  const uneven_light& light;

  triple matched(const picture& from, int x, int y) const {
    triple rgb = from.rgb(x, y);
    const uneven_light::row around = light.at(y / 2);
    for (int c = 0; c < 3; c++) {
      const int above = around.courses[c][x / 2], below = around.courses[c + 3][x / 2];
      const int lighter = above + ((below - above) * around.share >> 7) - 128;
      rgb[c] = byte(params.luts[c][rgb[c]] - lighter);
    }
    return rgb;
  }

  // The luma ghost, the chroma ghost and the reliability of a block.
  triple ghosts(int x, int y) const {
    triple difference, not_dark, not_saturated, others, tells;
    for (int c = 0; c < 3; c++) {
      const int m = block_mean(x, y, [&](int i, int j) { return matched(reference, i, j)[c]; });
      const int o = block_mean(x, y, [&](int i, int j) { return other.rgb(i, j)[c]; });
      difference[c] = m - o;
      not_dark[c] = o >= params.other_bounds[c].low || m >= params.ref_bounds[c].low;
      not_saturated[c] = o < params.other_bounds[c].high || m < params.ref_bounds[c].high;
      others[c] = o;
    }
    const bool none_saturated = not_saturated == triple{1, 1, 1};
    const bool is_full = std::ranges::max(others) >= full_from;
    bool doubt = false;
    for (int c = 0; c < 3; c++) {
      const bool is_lighter = difference[c] < -20 && !is_full;
      doubt |= not_saturated[c] && difference[c] > 40 && !is_full;
      tells[c] = not_saturated[c] && (!params.joint_saturation || none_saturated || is_lighter);
      difference[c] *= not_dark[c] && tells[c];
    }
    const bool reliable = params.joint_saturation ? tells != triple{} : not_dark[1] && tells[1];
    const auto ramp = [&](const ghost_ramp& by, float r, float g, float b) {
      const int distance = std::abs(weighted(difference, r, g, b));
      return distance > by.high ? 255 : byte(shifted((distance - by.low) * by.gain, by.shift));
    };
    return {ramp(params.luma_ramp, 0.299f, 0.587f, 0.114f),
            std::max(ramp(params.chroma_ramp, -0.16874f, -0.33126f, 0.5f),
                     ramp(params.chroma_ramp, 0.5f, -0.41869f, -0.08131f)),
            reliable ? 255
            : doubt  ? in_doubt
                     : 0};
  }

  image map(int kind) const {
    return {other.u.width + 2 * border, other.u.height + 2 * border, [&](int x, int y) {
              return ghosts(std::clamp(x - border, 0, other.u.width - 1),
                            std::clamp(y - border, 0, other.u.height - 1))[kind];
            }};
  }

  static image filtered(const image& from, int side, int gain, int flip = 0) {
    return {from.width, from.height, [&](int x, int y) {
              int sum = 0;
              for (int i = 0; i < side * side; i++) {
                sum += flip ^ from(x + i % side - side / 2, y + i / side - side / 2);
              }
              return flip ^ byte(rne(rne(sum * (1.0f / (side * side))) * (gain * 0.0625f)));
            }};
  }

  image shares(int kind, int erode_gain, int dilate_gain) const {
    const image smoothed =
        filtered(filtered(filtered(map(kind), 3, erode_gain, 255), 9, dilate_gain), 9, 16);
    const image reliability = filtered(map(2), 5, 32);
    return {other.u.width + 1, other.u.height + 1, [&](int x, int y) {
              const int trust = params.reliability_map ? reliability(x + border, y + border) : 255;
              return shifted(smoothed(x + border, y + border) * trust, 8);
            }};
  }

  // What fills a ghost: for a brighter frame, blocks are blurred with those that are alike.
  picture filling() const {
    picture calm = reference;
    if (params.direction <= 0) return calm;
    const auto blurred = [&](const image& from, int side, auto luma) {
      return image(from.width, from.height, [&](int x, int y) {
        const auto beside = [=](int at, int by, int length) {
          return std::clamp(at / side + by, 0, length / side - 1) * side + at % side;
        };
        int sum = 0;
        for (int i = 0; i < 9; i++) {
          const int near =
              from(beside(x, i % 3 - 1, from.width), beside(y, i / 3 - 1, from.height));
          const int difference = near - from(x, y);
          if (std::abs(difference) <= 8 - luma(x, y) / 16) sum += difference * (1 + i % 2);
        }
        return from(x, y) + shifted(sum, 4);
      });
    };
    const image& y = reference.y;
    calm.y = blurred(y, 2, [&](int column, int row) { return y(column, row / 2 * 2); });
    calm.u = blurred(reference.u, 1, [&](int x, int row) { return y(2 * x, 2 * row); });
    calm.v = blurred(reference.v, 1, [&](int x, int row) { return y(2 * x + 1, 2 * row); });
    return calm;
  }

  void expect(const qz_frame& made) const {
    const image luma = shares(0, params.luma_erode_gain, params.luma_dilate_gain);
    const image chroma = shares(1, params.chroma_erode_gain, params.chroma_dilate_gain);
    EXPECT_GT(std::ranges::max(luma.samples), 100);
    const picture from = filling();
    expect_planes(made, [&](int channel, int x, int y) {
      const int o = (channel == 0 ? other.y : channel == 1 ? other.u : other.v)(x, y);
      // An odd last column or row belongs to no block.
      if (channel == 0 && (x / 2 == other.u.width || y / 2 == other.u.height)) return o;
      const int m = yuv_sample(channel, x, y, [&](int i, int j) { return matched(from, i, j); });
      const int share = channel > 0 ? chroma(x, y) : block_mean(0, 0, [&](int i, int j) {
        return luma((x + i) / 2, (y + j) / 2);
      });
      return byte(o + shifted(share * m, 8) - shifted(share * o, 8));
    });
  }
};

// Patches of even colour with a little noise; `other` shares most of them.
void paint_patches(dice& roll, const qz_frame& reference, const qz_frame& other) {
  for (int channel = 0; channel < 3; channel++) {
    const plane<uint8_t> a = planes_of(reference)[channel], b = planes_of(other)[channel];
    const int side = channel == 0 ? 30 : 15, low = channel == 0 ? 0 : 100;
    const image level(a.width / side + 1, a.height / side + 1,
                      [&](int, int) { return roll.between(low, 270 - low); });
    const image change(level.width, level.height, [&](int x, int y) {
      return x + y == 0 ? -90 : roll.between(0, 5) == 0 ? roll.between(-25, 25) : 0;
    });
    for (int y = 0; y < a.height; y++) {
      for (int x = 0; x < a.width; x++) {
        a[y][x] = byte(level(x / side, y / side) + roll.between(-4, 4));
        b[y][x] = a[y][x] + change(x / side, y / side);
      }
    }
  }
}

// For a test that fills the tables itself. The rules for the dark frame alone, and those for the
// bright one, do not apply.
qz_lx_deghost_params without_tables(const qz_lx_deghost_config& settings) {
  dice roll;
  rgb_histograms any;
  qz_lx_calc_deghost_rgb_cdf_qz(planar(roll, {64, 64}), any);
  qz_lx_deghost_params params = qz_lx_init_deghost_params(settings, any, any);
  params.direction = 0;
  return params;
}

// Gives R, G and B the same table.
template <class Rule>
void fill_tables(qz_lx_deghost_params& params, Rule matched) {
  for (auto& table : params.luts) {
    for (int v = 0; v < 256; v++) table[v] = byte(matched(v));
  }
}

// What lies around its pixels is always the same.
test_frame deghosted(const test_frame& reference, const test_frame& other,
                     const qz_lx_deghost_params& params) {
  dice same;
  const test_frame made = planar(same, luma_of(reference).size());
  EXPECT_EQ(qz_lx_deghost_host(planes_of(reference), planes_of(other), planes_of(made), params), 0);
  return made;
}

TEST(hdr_stages, deghosting_mixes_in_the_matched_reference) {
  dice roll;
  const qz_lx_hdr_config config = default_config();
  for (const ruk_size size : {ruk_size{2, 2}, {163, 201}, {2082, 6}}) {
    for (const qz_lx_deghost_config& settings : config.deghost_configs) {
      const test_frame reference = planar(roll, size), other = planar(roll, size);
      paint_patches(roll, reference, other);
      qz_lx_deghost_params params = without_tables(settings);
      for (int c = 0; c < 3; c++) {
        for (int v = 0; v < 256; v++) params.luts[c][v] = byte(v + roll.between(-1, 1));
        params.ref_bounds[c] = {roll.between(0, 30), roll.between(220, 255)};
        params.other_bounds[c] = {roll.between(0, 30), roll.between(220, 255)};
      }
      params.direction = std::max(settings.direction, 0);
      const test_frame made = deghosted(reference, other, params);
      const uneven_light light({planes_of(reference), planes_of(other)}, params,
                               noise_of(planes_of(reference), params));
      plain_deghost{reference, other, params, light}.expect(made);
      with_both_builds(
          [&] { EXPECT_TRUE(deghosted(reference, other, params).bytes == made.bytes); });
    }
  }
}

void paint(yuv_planes<uint8_t> part, int y, int u, int v) {
  fill_plane(part.y, y);
  fill_plane(part.u, u);
  fill_plane(part.v, v);
}

test_frame painted(ruk_size size, int y, int u, int v) {
  dice roll;
  const test_frame frame = planar(roll, size);
  paint(planes_of(frame), y, u, v);
  return frame;
}

// By candlelight blue is lost in the reference, and only in it: the brighter frame's is no ghost,
// whether its table has its cliff above the reference's level or below.
TEST(hdr_stages, deghosting_keeps_a_colour_that_one_channel_has_lost) {
  const test_frame reference = painted({160, 160}, 20, 118, 150);  // R G B = 51 8 2
  const test_frame other = painted({160, 160}, 53, 164, 163);      // 102 16 117
  qz_lx_deghost_params params = without_tables(default_config().deghost_configs[1]);
  for (const bool lies_above : {true, false}) {
    for (int v = 0; v < 256; v++) {
      params.luts[0][v] = params.luts[1][v] = byte(2 * v);
      params.luts[2][v] = lies_above ? byte(14 * v) : v == 0 ? 0 : 200;
    }
    with_both_builds([&] {
      const test_frame made = deghosted(reference, other, params);
      EXPECT_EQ(planes_of(made).u[40][40], 164);
      EXPECT_EQ(planes_of(made).v[40][40], 163);
    });
  }
}

// The reference is a saturated red. What is lighter in the other frame has moved, but a stronger
// red is the same one, which light has paled.
TEST(hdr_stages, deghosting_sees_what_moved_beside_a_saturated_colour) {
  const test_frame reference = painted({160, 160}, 140, 88, 210);  // R G B = 255 95 70
  qz_lx_deghost_params params = without_tables(default_config().deghost_configs[0]);
  fill_tables(params, [](int v) { return v / 2; });
  for (int c = 0; c < 3; c++) {
    params.ref_bounds[c] = params.other_bounds[c] = {0, 115};
  }
  const auto deghosted_luma = [&](int y, int u, int v) {
    const test_frame made = deghosted(reference, painted({160, 160}, y, u, v), params);
    return luma_of(made)[80][80];
  };
  with_both_builds([&] {
    EXPECT_NEAR(deghosted_luma(170, 128, 128), 70, 1);
    EXPECT_EQ(deghosted_luma(60, 94, 214), 60);    // 181 10 0
    EXPECT_EQ(deghosted_luma(142, 82, 209), 142);  // 255 100 60
  });
}

// Gives each block a luma of its own.
template <class Rule>
void generate_blocks(const qz_frame& frame, Rule luma) {
  for (int y = 0; y < frame.height; y += 2) {
    for (int x = 0; x < frame.width; x += 2) {
      fill_plane(luma_of(frame).region(x, y, 2, 2), luma(x, y));
    }
  }
}

// The other frame is 14 times as bright.
qz_lx_deghost_params for_a_dark_reference() {
  qz_lx_deghost_params params = without_tables(default_config().deghost_configs[1]);
  fill_tables(params, [](int v) { return 14 * v; });
  return params;
}

// A nearly black reference has noise and no colour, where the brighter frame shows one. Only what
// moved into that or out of it is a ghost, even if nothing else has its luma.
TEST(hdr_stages, deghosting_tells_noise_from_motion) {
  dice roll;
  const ruk_size size = {160, 160};
  const test_frame reference = painted(size, 0, 128, 128), other = painted(size, 70, 150, 150);
  generate_blocks(reference, [&](int, int) { return roll.between(0, 1) ? 3 : 7; });
  fill_plane(luma_of(other).region(20, 60, 40, 40), 200);
  fill_plane(luma_of(reference).region(100, 60, 40, 40), 16);
  const qz_lx_deghost_params params = for_a_dark_reference();
  with_both_builds([&] {
    const test_frame made = deghosted(reference, other, params);
    EXPECT_LT(luma_of(made)[80][40], 100);
    EXPECT_GT(luma_of(made)[80][120], 110);
    for (int channel = 0; channel < 3; channel++) {
      const auto edge = [&](const qz_frame& frame) {
        return image(planes_of(frame)[channel].band(0, 16)).samples;
      };
      EXPECT_EQ(edge(made), edge(other));
    }
  });
}

// What is hardly lighter than a dim wall has moved there, but not if the wall has that much noise.
TEST(hdr_stages, deghosting_allows_for_as_much_noise_as_there_is) {
  const ruk_size size = {160, 160};
  const test_frame other = painted(size, 160, 128, 128);
  qz_lx_deghost_params params = without_tables(default_config().deghost_configs[1]);
  fill_tables(params, [](int v) { return 4 * v; });
  for (const int noise : {0, 7}) {
    dice roll;
    const test_frame reference = painted(size, 40, 128, 128);
    generate_blocks(reference, [&](int x, int y) {
      const bool has_moved = x >= 60 && x < 100 && y >= 60 && y < 100;
      return 40 + (has_moved ? 7 : 0) + roll.between(-noise, noise);
    });
    with_both_builds([&] {
      const test_frame made = deghosted(reference, other, params);
      EXPECT_NEAR(luma_of(made)[80][80], noise == 0 ? 188 : 160, 10) << noise;
    });
  }
}

// A strong red has hardly any green, and there it is as noisy as what is nearly black.
TEST(hdr_stages, deghosting_takes_the_noise_of_a_red_for_no_motion) {
  dice roll;
  const ruk_size size = {160, 160};
  const test_frame reference = painted(size, 45, 103, 182);  // R G B = 121 15 1
  const test_frame other = painted(size, 179, 35, 129);      // 181 211 14
  generate_blocks(reference, [&](int, int) { return 45 + roll.between(-3, 3); });
  qz_lx_deghost_params params = for_a_dark_reference();
  for (int v = 0; v < 256; v++) params.luts[0][v] = byte(3 * v / 2);
  with_both_builds([&] {
    const test_frame made = deghosted(reference, other, params);
    EXPECT_EQ(image(luma_of(made)).samples, image(luma_of(other)).samples);
  });
}

// At night one level of a grey sky may stand for eight of the other frame's. By day the sky beside
// a ridge may have a level that hardly anything shares, and the table leaps there from the ridge to
// the rest of the sky. What moves before them is a ghost all the same.
TEST(hdr_stages, deghosting_takes_the_noise_of_a_sky_for_no_motion) {
  const struct {
    int reference, noise, other, moving;
    std::function<int(int)> table;
  } cases[] = {{45, 4, 120, 250, [](int v) { return 120 + 8 * (v - 45); }},
               {224, 1, 205, 20, [](int v) { return v < 226 ? 130 : 200; }}};
  for (const auto& sky : cases) {
    dice roll;
    const ruk_size size = {160, 160};
    const test_frame reference = painted(size, sky.reference, 128, 128);
    const test_frame other = painted(size, sky.other, 128, 128);
    generate_blocks(reference,
                    [&](int, int) { return sky.reference + roll.between(-sky.noise, sky.noise); });
    fill_plane(luma_of(other).region(60, 60, 40, 40), sky.moving);
    qz_lx_deghost_params params = without_tables(default_config().deghost_configs[1]);
    fill_tables(params, sky.table);
    with_both_builds([&] {
      const test_frame made = deghosted(reference, other, params);
      const auto top = [](const qz_frame& frame) {
        return image(luma_of(frame).band(0, 40)).samples;
      };
      EXPECT_EQ(top(made), top(other));
      EXPECT_GT(std::abs(luma_of(made)[80][80] - sky.moving), 70);
    });
  }
}

// At the sky's level the table leaps, and the other frame shows the sky at the leap's head. What
// is clearly lighter than that has moved.
TEST(hdr_stages, deghosting_leaves_no_stain_beside_a_ghost) {
  const test_frame reference = painted({160, 160}, 222, 128, 128);
  const test_frame other = painted({160, 160}, 200, 128, 128);
  fill_plane(luma_of(reference).region(80, 0, 80, 160), 200);
  fill_plane(luma_of(other).region(80, 0, 80, 160), 10);
  fill_plane(luma_of(other).region(0, 0, 40, 40), 250);
  qz_lx_deghost_params params = without_tables(default_config().deghost_configs[0]);
  fill_tables(params, [](int v) { return v < 218 ? v / 2 : std::min(25 * (v - 216), 200); });
  with_both_builds([&] {
    const test_frame made = deghosted(reference, other, params);
    EXPECT_NEAR(luma_of(made)[80][120], 100, 3);
    EXPECT_NEAR(luma_of(made)[16][16], 150, 3);
    for (const int x : {40, 64, 72}) EXPECT_NEAR(luma_of(made)[80][x], 200, 3) << x;
  });
}

// Half of the scene lies in a haze that only the other frame has, and a wall is lighter there than
// the tables say. Neither is a ghost, but what differs hardly more and has an outline in one frame
// alone is, and gets the haze, too.
TEST(hdr_stages, deghosting_tells_light_from_motion) {
  dice roll;
  const ruk_size size = {1280, 960};
  const auto haze = [](int x) { return 12 - 12 * std::cos(std::min(x, 640) * 0.00490874f); };
  const test_frame reference = painted(size, 60, 128, 128), other = painted(size, 0, 128, 128);
  fill_plane(luma_of(reference).region(640, 0, 640, 400), 160);
  for (int y = 0; y < size.height; y++) {
    for (int x = 0; x < size.width; x++) {
      const bool is_wall = x >= 640 && y < 400;
      const bool has_moved = x >= 920 && x < 1000 && y >= 600 && y < 840;
      const double luma = (is_wall ? 190 : 60) + haze(x) + (has_moved ? 40 : 0);
      luma_of(other)[y][x] = uint8_t(luma + roll.between(-3, 3));
    }
  }
  qz_lx_deghost_params params = without_tables(default_config().deghost_configs[1]);
  fill_tables(params, [](int v) { return v; });
  with_both_builds([&] {
    const test_frame made = deghosted(reference, other, params);
    const auto expect_same = [&](ruk_rect part) {
      EXPECT_EQ(image(luma_of(made).region(part)).samples,
                image(luma_of(other).region(part)).samples);
    };
    expect_same({0, 0, 600, 960});
    expect_same({680, 0, 600, 340});
    EXPECT_NEAR(luma_of(made)[720][960], 84, 14);
  });
}

qz_lx_deghost_params dark_params(const test_frame& reference, const test_frame& other) {
  rgb_histograms of_reference, of_other;
  qz_lx_calc_deghost_rgb_cdf_qz(reference, of_reference);
  qz_lx_calc_deghost_rgb_cdf_qz(other, of_other);
  return qz_lx_init_deghost_params(default_config().deghost_configs[0], of_reference, of_other);
}

// Nothing moves, but a phone that maps tones by place has made a part of the sky darker.
TEST(hdr_stages, deghosting_keeps_a_sky_that_the_tables_cannot_explain) {
  const test_frame reference = painted({320, 480}, 215, 128, 128);
  const test_frame other = painted({320, 480}, 160, 128, 128);
  fill_plane(luma_of(other).region(0, 0, 80, 240), 90);
  const ruk_rect ground = {0, 240, 320, 240};
  generate_plane(luma_of(reference).region(ground), [](int x, int) { return x * 5 / 8; });
  generate_plane(luma_of(other).region(ground), [](int x, int) { return x / 8; });
  const qz_lx_deghost_params params = dark_params(reference, other);
  with_both_builds([&] {
    const test_frame made = deghosted(reference, other, params);
    EXPECT_NEAR(luma_of(made)[120][40], 90, 3);
  });
}

// The dark frame shows three quarters of each level.
qz_lx_deghost_params for_a_dark_sky() {
  qz_lx_deghost_params params = without_tables(default_config().deghost_configs[0]);
  params.direction = -1;
  fill_tables(params, [](int v) { return v * 3 / 4; });
  return params;
}

// A drifting cloud has made one side of the sky lighter by a tenth.
TEST(hdr_stages, deghosting_leaves_an_even_sky_without_clouds) {
  const ruk_size size = {640, 480};
  const test_frame reference = painted(size, 200, 128, 128), other = painted(size, 0, 128, 128);
  generate_plane(luma_of(other), [](int x, int) { return 150 + std::clamp(x - 160, 0, 320) / 22; });
  const qz_lx_deghost_params params = for_a_dark_sky();
  with_both_builds([&] {
    const test_frame made = deghosted(reference, other, params);
    EXPECT_EQ(image(luma_of(made)).samples, image(luma_of(other)).samples);
  });
}

// What is hardly lighter than the sky has moved if it has an outline. A soft cloud has none.
TEST(hdr_stages, deghosting_tells_a_cloud_from_what_is_as_pale) {
  const ruk_size size = {1280, 960};
  const test_frame reference = painted(size, 200, 128, 128), other = painted(size, 0, 128, 128);
  generate_plane(luma_of(other), [](int x, int y) {
    const double radius = std::min(std::hypot(x - 400, y - 400), 400.0);
    return 160 + int(10 * std::cos(radius * 0.00785398));
  });
  fill_plane(luma_of(other).region(900, 200, 300, 500), 170);
  const qz_lx_deghost_params params = for_a_dark_sky();
  with_both_builds([&] {
    const test_frame made = deghosted(reference, other, params);
    const auto sky = [](const qz_frame& frame) {
      return image(luma_of(frame).region(0, 0, 860, 960)).samples;
    };
    EXPECT_EQ(sky(made), sky(other));
    EXPECT_NEAR(luma_of(made)[450][1050], 150, 5);
  });
}

// Someone passes before a window, which is white in the reference. The gap becomes as light as the
// view, but a bar of the window stays dark.
TEST(hdr_stages, deghosting_leaves_no_dark_figure_before_a_window) {
  const test_frame reference = painted({160, 160}, 0, 128, 128);
  const test_frame other = painted({160, 160}, 0, 128, 128);
  const ruk_rect window = {20, 20, 120, 120}, bar = {80, 20, 4, 120}, figure = {60, 50, 50, 60};
  generate_plane(luma_of(reference), [](int, int y) { return 40 + y; });
  generate_plane(luma_of(other), [](int, int y) { return (40 + y) / 3; });
  fill_plane(luma_of(reference).region(window), 255);
  generate_plane(luma_of(other).region(window), [](int x, int) {
    return x < 20 ? 90 : x < 80 ? 150 : 200;
  });
  fill_plane(luma_of(reference).region(bar), 60);
  fill_plane(luma_of(other).region(bar), 20);
  const qz_lx_deghost_params params = dark_params(reference, other);
  fill_plane(luma_of(other).region(figure), 5);
  with_both_builds([&] {
    const test_frame made = deghosted(reference, other, params);
    EXPECT_NEAR(luma_of(made)[80][96], 170, 25);
    EXPECT_NEAR(luma_of(made)[80][82], 20, 10);
  });
}

// In the reference a wall is white and a flower yellow, both from strong light. Where something
// hides them in the dark frame, they get the colours that it shows beside it. But lamps of many
// colours, which are white in the reference, too, have not moved.
TEST(hdr_stages, deghosting_knows_what_strong_light_has_paled) {
  const test_frame reference = painted({320, 480}, 255, 128, 128);
  const test_frame other = painted({320, 480}, 140, 128, 128);
  const ruk_rect flower = {0, 160, 160, 160}, lamps = {160, 160, 160, 160};
  const ruk_rect ground = {0, 320, 320, 160};
  generate_plane(luma_of(reference).region(ground), [](int x, int) { return x * 3 / 4; });
  generate_plane(luma_of(other).region(ground), [](int x, int) { return x * 3 / 8; });
  paint(planes_of(reference).region(flower), 233, 16, 144);  // R G B = 255 255 35
  paint(planes_of(other).region(flower), 150, 60, 160);      // 195 150 30
  for (int i = 0; i < 16; i++) {
    const ruk_rect lamp = {lamps.x + i % 4 * 40, lamps.y + i / 4 * 40, 40, 40};
    paint(planes_of(other).region(lamp), 110, i % 2 == 0 ? 90 : 170, i / 4 % 2 == 0 ? 90 : 170);
  }
  const qz_lx_deghost_params params = dark_params(reference, other);
  paint(planes_of(other).region({60, 60, 40, 40}), 60, 110, 220);  // a red coat, 189 0 28
  paint(planes_of(other).region({60, 220, 40, 40}), 20, 128, 128);
  with_both_builds([&] {
    const test_frame made = deghosted(reference, other, params);
    const auto expect_colour = [&](int x, int y, int luma, int u, int v) {
      const yuv_planes<uint8_t> planes = planes_of(made);
      EXPECT_NEAR(planes.y[y][x], luma, 8) << x << ' ' << y;
      EXPECT_NEAR(planes.u[y / 2][x / 2], u, 8) << x << ' ' << y;
      EXPECT_NEAR(planes.v[y / 2][x / 2], v, 8) << x << ' ' << y;
    };
    expect_colour(80, 80, 140, 128, 128);
    expect_colour(80, 240, 150, 60, 160);
    expect_colour(180, 180, 110, 90, 90);
    expect_colour(260, 220, 110, 90, 170);
  });
}

// Above ground of many levels, which rise by `slope` in 24 columns, lies what is white in the
// reference, such as snow.
test_frame white_above_ground(int white, int slope, int height = 320) {
  const test_frame frame = painted({320, height}, 0, 128, 128);
  generate_plane(luma_of(frame), [=](int x, int y) { return y < 160 ? white : x * slope / 24; });
  return frame;
}

// Where someone hides a white wall, its seams are as fine as in the reference: one pixel wide.
TEST(hdr_stages, deghosting_fills_fine_lines_without_steps) {
  const test_frame reference = white_above_ground(255, 18), other = white_above_ground(140, 9);
  for (int x = 8; x < 320; x += 8) {
    fill_plane(luma_of(reference).region(x, 0, 1, 160), 235);
    fill_plane(luma_of(other).region(x, 0, 1, 160), 100);
  }
  const qz_lx_deghost_params params = dark_params(reference, other);
  fill_plane(luma_of(other).region(120, 40, 80, 80), 20);
  with_both_builds([&] {
    const test_frame made = deghosted(reference, other, params);
    for (const auto& [x, luma] : {std::pair(159, 140), {160, 100}, {161, 140}}) {
      EXPECT_NEAR(luma_of(made)[80][x], luma, 15) << x;
    }
  });
}

// A coat that hides much of a part of the snow must not pass for the usual colour of snow.
TEST(hdr_stages, deghosting_learns_no_colour_from_a_ghost) {
  const test_frame reference = white_above_ground(255, 18), other = white_above_ground(140, 9);
  paint(planes_of(other).region({40, 40, 80, 80}), 60, 100, 180);  // R G B = 133 32 10
  const qz_lx_deghost_params params = dark_params(reference, other);
  with_both_builds([&] {
    const test_frame made = deghosted(reference, other, params);
    EXPECT_NEAR(luma_of(made)[80][80], 140, 8);
    EXPECT_NEAR(planes_of(made).v[40][40], 128, 8);
  });
}

// Nothing but two shirts is white in the reference. In the dark frame one is cream, and a warm wall
// is where they come to.
TEST(hdr_stages, deghosting_keeps_the_colours_of_pale_clothes) {
  const test_frame reference = painted({480, 320}, 162, 90, 169);  // R G B = 220 146 95
  const test_frame other = painted({480, 320}, 81, 109, 149);      // 110 74 47
  const ruk_rect ground = {0, 240, 480, 80};
  paint(planes_of(reference).region(ground), 0, 128, 128);
  paint(planes_of(other).region(ground), 0, 128, 128);
  generate_plane(luma_of(reference).region(ground), [](int x, int) { return x / 2; });
  generate_plane(luma_of(other).region(ground), [](int x, int) { return x / 4; });
  paint(planes_of(reference).region({100, 100, 60, 120}), 255, 128, 128);
  paint(planes_of(reference).region({320, 100, 60, 120}), 255, 128, 128);
  paint(planes_of(other).region({40, 100, 60, 120}), 140, 128, 128);
  paint(planes_of(other).region({380, 100, 60, 120}), 152, 113, 138);  // 166 150 125
  const qz_lx_deghost_params params = dark_params(reference, other);
  with_both_builds([&] {
    const test_frame made = deghosted(reference, other, params);
    for (const auto& [x, luma, u, v] : {std::tuple(130, 140, 128, 128), {350, 152, 113, 138}}) {
      EXPECT_NEAR(luma_of(made)[160][x], luma, 4) << x;
      EXPECT_NEAR(planes_of(made).u[80][x / 2], u, 4) << x;
      EXPECT_NEAR(planes_of(made).v[80][x / 2], v, 4) << x;
    }
  });
}

// Beside a white wall, a lamp may be all that is cyan.
TEST(hdr_stages, deghosting_keeps_the_colour_of_a_lamp) {
  const test_frame reference = white_above_ground(255, 18), other = white_above_ground(140, 9);
  const ruk_rect lamp = {140, 60, 40, 40};
  paint(planes_of(reference).region(lamp), 255, 128, 128);
  paint(planes_of(other).region(lamp), 170, 154, 20);  // R G B = 19 238 216
  const qz_lx_deghost_params params = dark_params(reference, other);
  const test_frame made = deghosted(reference, other, params);
  EXPECT_NEAR(luma_of(made)[80][160], 170, 4);
  EXPECT_NEAR(planes_of(made).v[40][80], 20, 4);
}

// Who steps from before a wall to before a window, or back, takes the levels of what he hides.
TEST(hdr_stages, deghosting_knows_how_the_levels_match_that_stand_still) {
  constexpr int wall = 20, someone = 60, window = 120;  // in the dark frame, and twice that before
  const auto shot = [](int left, int exposure) {
    const test_frame frame = painted({320, 320}, 0, 128, 128);
    generate_plane(luma_of(frame), [=](int x, int y) {
      if (y >= 280) return x * 3 / 8 * exposure;
      return exposure * (x >= left && x < left + 120 ? someone : x < 160 ? wall : window);
    });
    return frame;
  };
  for (const auto& [before, after] : {std::pair(20, 180), {180, 20}}) {
    const test_frame reference = shot(after, 2), other = shot(before, 1);
    const qz_lx_deghost_params params = dark_params(reference, other);
    const test_frame made = deghosted(reference, other, params);
    EXPECT_NEAR(luma_of(made)[100][before + 60], before < 160 ? wall : window, 8) << before;
    EXPECT_NEAR(luma_of(made)[100][after + 60], someone, 8) << before;
    EXPECT_NEAR(luma_of(made)[100][4], wall, 8) << before;
    EXPECT_NEAR(luma_of(made)[100][315], window, 8) << before;
  }
}

// Nothing else is as dark as what moved, or as warm as what it hid.
TEST(hdr_stages, deghosting_leaves_nothing_of_dark_clothes) {
  const test_frame reference = painted({320, 320}, 140, 128, 128);
  const test_frame other = painted({320, 320}, 75, 128, 128);
  const ruk_rect lit = {160, 0, 160, 320};
  paint(planes_of(reference).region(lit), 255, 128, 128);
  paint(planes_of(other).region(lit), 140, 90, 150);  // R G B = 171 137 73
  const qz_lx_deghost_params params = dark_params(reference, other);
  for (const int x : {60, 220}) paint(planes_of(other).region({x, 100, 40, 120}), 0, 128, 128);
  with_both_builds([&] {
    const test_frame made = deghosted(reference, other, params);
    EXPECT_NEAR(luma_of(made)[160][80], 75, 4);
    EXPECT_NEAR(luma_of(made)[160][240], 140, 8);
    EXPECT_NEAR(planes_of(made).u[80][120], 90, 4);
    EXPECT_NEAR(planes_of(made).v[80][120], 150, 4);
  });
}

// A dark coat before snow misleads the tables: ground that stands still seems to have moved.
TEST(hdr_stages, deghosting_takes_no_dark_ground_for_snow) {
  const test_frame reference = white_above_ground(255, 15), other = white_above_ground(230, 5);
  fill_plane(luma_of(other).region(200, 20, 66, 120), 20);
  const qz_lx_deghost_params params = dark_params(reference, other);
  const test_frame made = deghosted(reference, other, params);
  EXPECT_NEAR(luma_of(made)[80][232], 230, 8);
}

// Someone comes to stand before the sun. Where he was, the sky is no brighter for that.
TEST(hdr_stages, deghosting_takes_no_sky_for_the_sun) {
  const test_frame reference = white_above_ground(255, 15), other = white_above_ground(150, 9);
  fill_plane(luma_of(other).region(40, 40, 60, 80), 250);
  fill_plane(luma_of(reference).region(40, 40, 60, 80), 60);
  fill_plane(luma_of(other).region(200, 40, 60, 80), 35);
  const qz_lx_deghost_params params = dark_params(reference, other);
  const test_frame made = deghosted(reference, other, params);
  EXPECT_NEAR(luma_of(made)[80][230], 150, 8);
}

// Two walls are white in the reference. Each shows its own level where someone hid it.
TEST(hdr_stages, deghosting_learns_colours_by_place) {
  const test_frame reference = painted({320, 320}, 255, 128, 128);
  const test_frame other = painted({320, 320}, 140, 128, 128);
  fill_plane(luma_of(other).region(0, 160, 320, 160), 200);
  const ruk_rect side = {240, 0, 80, 320};
  generate_plane(luma_of(reference).region(side), [](int, int y) { return y * 3 / 4; });
  generate_plane(luma_of(other).region(side), [](int, int y) { return y * 3 / 8; });
  const qz_lx_deghost_params params = dark_params(reference, other);
  for (const int y : {20, 260}) fill_plane(luma_of(other).region(60, y, 40, 40), 20);
  const test_frame made = deghosted(reference, other, params);
  EXPECT_NEAR(luma_of(made)[40][80], 140, 8);
  EXPECT_NEAR(luma_of(made)[280][80], 200, 8);
}

// Whoever leaves a white wall takes his pale shirt along. But a picture stays where it hangs, even
// if the dark frame has a black edge beside it, and so does what is written beside him.
TEST(hdr_stages, deghosting_leaves_nothing_of_a_pale_shirt) {
  constexpr int height = 1200;  // cut into squares of 6 pixels
  const test_frame reference = white_above_ground(255, 15, height);
  const test_frame other = white_above_ground(150, 9, height);
  fill_plane(luma_of(other).region(12, 40, 40, 40), 175);
  generate_plane(luma_of(other).region(160, 20, 30, 100),
                 [](int, int y) { return y % 8 < 2 ? 175 : 150; });
  const qz_lx_deghost_params params = dark_params(reference, other);
  fill_plane(luma_of(other).region(0, 0, 8, 160), 0);
  fill_plane(luma_of(other).region(220, 36, 20, 40), 175);
  fill_plane(luma_of(other).region(200, 80, 60, 60), 20);
  fill_plane(luma_of(other).region(266, 82, 20, 40), 175);  // begins and ends within squares
  const test_frame made = deghosted(reference, other, params);
  for (const int y : {38, 60}) EXPECT_NEAR(luma_of(made)[y][221], 150, 4) << y;
  for (const int x : {267, 276}) EXPECT_NEAR(luma_of(made)[102][x], 150, 4) << x;
  EXPECT_EQ(luma_of(made)[60][32], 175);
  EXPECT_EQ(luma_of(made)[61][174], 175);
}

// Beside someone who leaves a white wall, the soft light of a lamp stays, and so does a picture
// whose frame both exposures show. Beside a fly, so does whatever is paler than the wall.
TEST(hdr_stages, deghosting_keeps_what_stays_beside_someone) {
  const test_frame reference = white_above_ground(255, 15), other = white_above_ground(150, 9);
  generate_plane(luma_of(other).region(0, 0, 320, 160), [](int x, int y) {
    return 150 + 50 * std::exp(-(std::pow(x - 160, 2) + std::pow(y - 100, 2)) / 2000);
  });
  for (const auto& [frame, dark, light] : {std::tuple(&reference, 60, 255), {&other, 25, 175}}) {
    fill_plane(luma_of(*frame).region(40, 40, 40, 60), dark);
    fill_plane(luma_of(*frame).region(48, 48, 24, 44), light);
  }
  const qz_lx_deghost_params params = dark_params(reference, other);
  fill_plane(luma_of(other).region(80, 40, 50, 100), 20);
  fill_plane(luma_of(other).region(260, 40, 4, 4), 20);
  fill_plane(luma_of(other).region(272, 32, 20, 20), 180);
  const test_frame made = deghosted(reference, other, params);
  EXPECT_EQ(luma_of(made)[42][282], 180);
  EXPECT_EQ(luma_of(made)[100][160], 200);
  EXPECT_EQ(luma_of(made)[70][60], 175);
}

// Much of a shirt may be nearly as white as the wall that it leaves.
TEST(hdr_stages, deghosting_leaves_no_part_of_a_pale_shirt) {
  const test_frame reference = white_above_ground(255, 15), other = white_above_ground(150, 9);
  fill_plane(luma_of(other).region(0, 0, 80, 160), 180);  // in the sun
  const qz_lx_deghost_params params = dark_params(reference, other);
  fill_plane(luma_of(other).region(200, 80, 60, 60), 20);
  generate_plane(luma_of(other).region(200, 40, 60, 40),
                 [](int x, int) { return x % 24 < 8 ? 175 : 162; });
  const test_frame made = deghosted(reference, other, params);
  for (const int x : {204, 216, 228, 240}) EXPECT_NEAR(luma_of(made)[60][x], 150, 5) << x;
}

// Tuned to keep lumas, the deghosting does not tint them. Before white light and before what it has
// paled, a grey ball of the dark frame is as grey afterwards.
TEST(hdr_stages, deghosting_tints_no_luma_that_stays) {
  const test_frame reference = white_above_ground(255, 15), other = white_above_ground(150, 9);
  paint(planes_of(other).region({0, 0, 160, 160}), 120, 170, 100);
  paint(planes_of(reference).region({160, 0, 160, 160}), 140, 88, 210);  // R G B = 255 95 70
  paint(planes_of(other).region({160, 0, 160, 160}), 70, 108, 169);
  qz_lx_deghost_params params = dark_params(reference, other);
  for (const int x : {60, 220}) paint(planes_of(other).region({x, 60, 40, 40}), 130, 128, 128);
  params.luma_dilate_gain = 0;
  with_both_builds([&] {
    const test_frame made = deghosted(reference, other, params);
    EXPECT_EQ(luma_of(made)[80][80], 130);
    for (const int x : {40, 120}) EXPECT_EQ(planes_of(made).v[40][x], 128) << x;
  });
}

// Luma --------------------------------------------------------------------------------------------

int expanded(const image& coarse, int x, int y) {
  const auto taps = [](int fine, auto at) {
    const int k = fine / 2;
    return rne((fine % 2 == 0 ? at(k - 1) + 6 * at(k) + at(k + 1) : 4 * at(k) + 4 * at(k + 1)) *
               0.125f);
  };
  return taps(
      x, [&](int column) { return taps(y, [&](int row) { return 4 * coarse(column, row); }); });
}

image reduced(const image& fine) {
  const auto taps = [](auto at) {
    return rne((at(-2) + 4 * at(-1) + 6 * at(0) + 4 * at(1) + at(2)) * 0.0625f);
  };
  return {fine.width / 2 + 1, fine.height / 2 + 1, [&](int x, int y) {
            return taps([&](int right) {
              return taps([&](int down) { return fine(2 * x + right, 2 * y + down); });
            });
          }};
}

int first_of_highlights(const gaussian_pyramid& frame) {
  int level = 1;
  while (level < frame.depth - 1 && frame[level].width * frame[level].height > 28000) level++;
  return level;
}

// From that level on, the lightest of the 3 x 3 samples around each place.
image highlights(const gaussian_pyramid& frame, int level) {
  if (level < first_of_highlights(frame)) return frame[level];
  const image finer = highlights(frame, level - 1);
  return {frame[level].width, frame[level].height, [&](int x, int y) {
            int lightest = 0;
            for (int i = 0; i < 9; i++) {
              lightest = std::max(lightest, finer(2 * x - 1 + i % 3, 2 * y - 1 + i / 3));
            }
            return lightest;
          }};
}

// No place of the top level is darker than one with less light, as far as the middle frame is
// lighter and highlights have room.
image in_order_of_light(const gaussian_pyramid (&frames)[3], const image& fused) {
  const int top = frames[0].depth - 1;
  const image lightest = highlights(frames[0], top);
  const auto light = [&](int x, int y) {
    return frames[0][top][y][x] + frames[1][top][y][x] + frames[2][top][y][x];
  };
  return {fused.width, fused.height, [&](int x, int y) {
            int luma = 0;
            for (int i = 0; i < fused.width * fused.height; i++) {
              const int column = i % fused.width, row = i / fused.width;
              if (light(column, row) <= light(x, y)) luma = std::max(luma, fused(column, row));
            }
            const int room = 235 - lightest(x, y) + frames[0][top][y][x];
            return std::max(fused(x, y), std::min<int>({luma, frames[1][top][y][x], room}));
          }};
}

image plain_fusion(const gaussian_pyramid (&frames)[3], int level,
                   const qz_lx_lumaproc_params& params, const qz_lx_luma_weights& weights) {
  const image zero(1, 1, [](int, int) { return 0; });
  const int top = frames[0].depth - 1;
  const auto coarser = [&](int i) { return level == top ? zero : image(frames[i][level + 1]); };
  const image coarse[] = {coarser(0), coarser(1), coarser(2),
                          level == top ? zero : plain_fusion(frames, level + 1, params, weights)};
  const bool has_highlights = level >= first_of_highlights(frames[0]) && level <= top - 3;
  const image near = has_highlights ? reduced(highlights(frames[0], level)) : zero;
  const int share = weights.tables[0][255];
  const image fused(frames[0][level].width, frames[0][level].height, [&](int x, int y) {
    const auto luma = [&](int i) { return frames[i][level][y][x]; };
    const auto detail = [&](int i) { return float(4 * luma(i) - expanded(coarse[i], x, y)); };
    const int dark =
        std::max<int>(weights.tables[0][luma(0)], std::max(luma(1) - 239, 0) * (share / 16));
    const int raw = weights.tables[1][luma(1)];
    const float sum =
        detail(0) * dark + detail(1) * shifted(raw * (8191 - dark), 13) + detail(2) * (8191 - raw);
    int mixed = std::clamp(shifted(rne(sum), 13), -8191, 8191);
    if (level < params.sharpening_levels) mixed = shifted(mixed * (params.sharpness + 16), 4);
    const int light = shifted(expanded(coarse[3], x, y) + mixed, 2);
    const int rise = std::max(shifted(expanded(near, x, y), 2) - luma(0), 0);
    const int limit = 235 + std::max(luma(0) - 192, 0) / 4 - rise;
    const int excess = std::max(light - std::max<int>(limit, luma(0)), 0);
    return std::max(byte(light - shifted(excess * shifted(share, 7), 7)),
                    std::min<int>(luma(1), level < 2 ? params.shadows * 4 / 5 : params.shadows));
  });
  return level == top ? in_order_of_light(frames, fused) : fused;
}

TEST(hdr_stages, lumas_are_fused_level_by_level) {
  qz_lx_luma_weights weights;
  qz_lx_weights_init(weights, 3, {});
  const struct {
    ruk_size size;
    qz_lx_lumaproc_params params;
  } cases[] = {{{2, 2}, {3, 4, 0}},
               {{101, 75}, {6, 4, 0, 96}},
               {{64, 40}, {2, 1, 32}},
               {{404, 300}, {6, 0, 0, 96}},
               {{2051, 9}, {1, 2, 7}}};
  with_both_builds([&] {
    dice roll;
    for (const auto& [size, params] : cases) {
      const auto any = [&, size = size] { return test_plane(roll, size.width, size.height); };
      const test_plane<> frames[] = {any(), any(), any()}, fused = any();
      ASSERT_EQ(
          qz_lx_luma_processing_host({frames[0], frames[1], frames[2]}, fused, params, weights), 0);
      gaussian_pyramid pyramids[3];
      for (int i = 0; i < 3; i++) {
        qz_lx_build_gaussian_pyramid_sse(frames[i], params.levels, pyramids[i]);
      }
      EXPECT_TRUE(image(fused).samples == plain_fusion(pyramids, 0, params, weights).samples)
          << size.width;
    }
  });
}

// Dark hair in the sun is lighter than a shadow, but the light of the scene is brought below that.
TEST(hdr_stages, fused_lumas_keep_the_texture_of_dark_things_in_bright_light) {
  dice roll;
  const auto any = [&] { return test_plane(roll, 96, 96); };
  const test_plane<> frames[] = {any(), any(), any()}, fused = any();
  for (int i = 0; i < 3; i++) fill_plane(frames[i], i == 0 ? 150 : 255);
  for (int i = 0; i < 32 * 32; i++) {
    const int x = 32 + i % 32, y = 32 + i / 32, luma = roll.between(100, 140);
    frames[0][y][x] = luma / 2;
    frames[1][y][x] = luma;
  }
  qz_lx_luma_weights weights;
  qz_lx_weights_init(weights, 3, {});
  qz_lx_luma_processing_host({frames[0], frames[1], frames[2]}, fused, {5, 4, 0, 96}, weights);
  const std::vector<uint8_t> hair = samples_of(fused.region(32, 32, 32, 32));
  const auto flat = std::ranges::count(hair, std::ranges::min(hair));
  EXPECT_LT(flat, hair.size() / 2);
}

// In a dim room the middle frame shows a white window, and the dark one the view from it. The less
// say a host gives the dark frame, the less of this there is.
TEST(hdr_stages, fused_lumas_show_the_view_from_a_window) {
  dice roll;
  const auto any = [&] { return test_plane(roll, 384, 256); };
  const test_plane<> frames[] = {any(), any(), any()}, fused = any();
  const int room[] = {8, 60, 120};
  const ruk_rect window = {160, 96, 48, 48};
  for (int i = 0; i < 3; i++) {
    fill_plane(frames[i], room[i]);
    fill_plane(frames[i].region(window), 255);
  }
  generate_plane(frames[0].region(window), [](int x, int) { return x / 8 % 2 ? 120 : 60; });
  const auto range_of_view = [&](float highlights_weight) {
    qz_lx_luma_weights weights;
    qz_lx_weights_init(weights, 3, {.highlights_weight = highlights_weight});
    qz_lx_luma_processing_host({frames[0], frames[1], frames[2]}, fused, {6, 4, 0, 96}, weights);
    const auto [darkest, lightest] =
        std::ranges::minmax(samples_of(fused.region(168, 104, 32, 32)));
    return std::pair<int, int>(darkest, lightest);
  };
  const auto [darkest, lightest] = range_of_view(1);
  EXPECT_LT(lightest, 250);
  EXPECT_GT(lightest - darkest, 40);
  EXPECT_EQ(range_of_view(0), std::pair(255, 255));
}

// Lamps on a lit wall, which get room below white.
TEST(hdr_stages, fused_lumas_are_the_same_at_any_size) {
  dice roll;
  qz_lx_luma_weights weights;
  qz_lx_weights_init(weights, 3, {});
  const auto between_lamps = [&](int scale) {
    const auto any = [&] { return test_plane(roll, 300 * scale, 200 * scale); };
    const test_plane<> frames[] = {any(), any(), any()}, fused = any();
    const int wall[] = {100, 230, 255};
    for (int i = 0; i < 3; i++) {
      fill_plane(frames[i], wall[i]);
      for (int x = 40; x < 260; x += 24) {
        fill_plane(frames[i].region(x * scale, 90 * scale, 8 * scale, 8 * scale), 255);
      }
    }
    const int levels = std::bit_width(unsigned(200 * scale)) - 2;
    qz_lx_luma_processing_host({frames[0], frames[1], frames[2]}, fused, {levels, 0, 0}, weights);
    return fused[94 * scale][156 * scale];
  };
  EXPECT_NEAR(between_lamps(4), between_lamps(1), 4);
}

// The light of its right half is the dark frame's, and that of its left half the middle one's.
TEST(hdr_stages, the_brighter_half_of_a_sky_is_no_darker) {
  dice roll;
  const auto any = [&] { return test_plane(roll, 192, 96); };
  const test_plane<> frames[] = {any(), any(), any()}, fused = any();
  const int left[] = {88, 176, 255}, right[] = {130, 255, 255};
  for (int i = 0; i < 3; i++) {
    fill_plane(frames[i], left[i]);
    fill_plane(frames[i].region(96, 0, 96, 96), right[i]);
  }
  qz_lx_luma_weights weights;
  qz_lx_weights_init(weights, 3, {});
  qz_lx_luma_processing_host({frames[0], frames[1], frames[2]}, fused, {5, 4, 0, 96}, weights);
  EXPECT_GE(fused[48][191], fused[48][0]);
}

// Chroma ------------------------------------------------------------------------------------------

// A tone curve that is straight between its linear values, but for its shoulder. Its lights are
// square roots, of which that of white is 28671.
struct plain_curve {
  plain_curve(const forward_lut& codes, double shoulder)
      : codes(codes), white(byte(codes.back())), shoulder(shoulder) {
    double start = 0;
    for (int code = 0; code < 256; code++) {
      const double end = code < 255 ? light_at(code + 0.5) : 1;
      lights[code] = std::round(std::sqrt((start + end) / 2) * 28671);
      start = end;
    }
  }

  double light_at(double code) const {
    if (code < codes[0]) return 0;
    int i = 0;
    while (i < 1023 && codes[i + 1] < code) i++;
    if (i == 1023) return 1;
    return (i + (code - codes[i]) / (codes[i + 1] - codes[i])) / 1023 *
           std::exp(shoulder * (std::pow(std::min(code / white, 1.0), 3) - 1));
  }

  // The nearest. Near black the light counts in steps of 16, and farther up in ever larger ones.
  int code_of(float light) const {
    const int step = std::bit_cast<int>(std::min(light, 28671.0f) + 4096) >> 15;
    const float middle = std::bit_cast<float>(step << 15 | 0x4000) - 4096;
    int code = 0;
    while (code < 255 && (lights[code] + lights[code + 1]) / 2.0f < middle) code++;
    return code;
  }

  // 0 at the light of the first code, 1 at that of the second, or 0 if these are the same.
  float doubt(float light, int from, int to) const {
    const float rise = lights[to] - lights[from];
    return rise == 0 ? 0 : std::max((light - lights[from]) * (1 / rise), 0.0f);
  }

  const forward_lut codes;
  const int white;
  const double shoulder;
  std::array<uint16_t, 256> lights;
};

constexpr float colour_boost = 1.25f;

// Without the boost.
triple plain_colour(const std::vector<picture>& frames, int x, int y, int luma,
                    const qz_lx_chroma_segment* segments, const plain_curve& curve) {
  const float wanted = curve.lights[luma];
  float mix[3] = {}, doubt = 0;
  for (size_t f = 0; f < frames.size(); f++) {
    const triple codes = frames[f].rgb(x, y, 1 / colour_boost);
    const float r = curve.lights[codes[0]], g = curve.lights[codes[1]], b = curve.lights[codes[2]];
    const float own = r * 0.2126f + g * 0.7152f + b * 0.0722f;
    const int red = (frames[f].v(x / 2, y / 2) - 128) * 107;
    const int blue = (frames[f].u(x / 2, y / 2) - 128) * 52;
    const int of_black = std::max({std::abs(red), std::abs(blue), std::abs(red + blue)}) >> 8;
    const float present = std::max<float>(curve.lights[std::max(frames[f].y(x, y), of_black)], 1);
    const bool is_grey = own <= curve.lights[9];
    const float own_doubt =
        is_grey ? 2
                : curve.doubt(own, 40, 9) +
                      curve.doubt(std::max({r, g, b}), curve.white - 15, curve.white);
    float share = 1;
    if (f > 0) {
      const int brightness = std::min(std::ranges::max(codes) + 255 - curve.white, 255);
      const auto [start, below, above, end, slope, shift] = segments[f - 1];
      share = (brightness < start ? below
               : brightness > end ? above
                                  : byte(below + (brightness - start) * (slope >> shift))) /
              256.0f;
      share = std::min(std::max(share, doubt - own_doubt), 1.0f);
    }
    doubt = f > 0 ? std::min(doubt, own_doubt) : own_doubt;
    const float colour[] = {r, g, b};
    for (int c = 0; c < 3; c++) {
      const float value = is_grey ? wanted : colour[c] * (wanted / present);
      mix[c] = f > 0 ? mix[c] + (value - mix[c]) * share : value;
    }
  }
  return {curve.code_of(mix[0]), curve.code_of(mix[1]), curve.code_of(mix[2])};
}

std::array<float, 3> boosted(triple rgb) {
  const float luma = 0.299f * rgb[0] + 0.587f * rgb[1] + 0.114f * rgb[2];
  const auto channel = [&](int weak) {
    return std::clamp(luma + (weak - luma) * colour_boost, 0.0f, 255.0f);
  };
  return {channel(rgb[0]), channel(rgb[1]), channel(rgb[2])};
}

// A sample of plane 0, 1 or 2 of the picture whose pixels are rgb(x, y) before the boost.
template <class Rgb>
int boosted_sample(int channel, int x, int y, Rgb rgb) {
  if (channel == 0) return weighted(boosted(rgb(x, y)), 0.299f, 0.587f, 0.114f);
  std::array<float, 3> mean = {};
  for (int i = 0; i < 4; i++) {
    const std::array<float, 3> pixel = boosted(rgb(2 * x + i % 2, 2 * y + i / 2));
    for (int c = 0; c < 3; c++) mean[c] += pixel[c] / 4;
  }
  return byte(128 + (channel == 1 ? weighted(mean, -0.168736f, -0.331264f, 0.5f)
                                  : weighted(mean, 0.5f, -0.418688f, -0.081312f)));
}

TEST(hdr_stages, colours_are_brought_to_the_fused_luma_and_mixed) {
  qz_lx_chroma_segment segments[2];
  qz_lx_chroma_stages_to_segments(default_config().chroma_stages, segments);
  uint16_t steep[1024], late[1024], falling[1024];
  for (int i = 0; i < 1024; i++) {
    steep[i] = uint16_t(std::sqrt(i * 66.0));  // ends above 255
    late[i] = uint16_t(std::max(i - 600, 0));  // black up to 600
    falling[i] = uint16_t(2000 - i);           // all white
  }
  const struct {
    int width, count;
    const uint16_t* gamma = nullptr;
  } cases[] = {{2, 3}, {34, 1}, {1080, 3}, {1084, 3, steep}, {34, 3, late}, {34, 3, falling}};
  with_both_builds([&] {
    dice roll;
    for (const auto& [width, count, gamma] : cases) {
      const forward_lut tone = build_tone_luts(gamma, 1024, {"", ""}).forward;
      const ruk_size size = {width, 60};
      const test_frame frames[] = {planar(roll, size), planar(roll, size), planar(roll, size)};
      // The second is lighter than the first, but its chroma is no stronger: there is a shoulder.
      const auto first = planes_of(frames[0]), second = planes_of(frames[1]);
      generate_plane(first.y, [](int x, int y) { return (x / 2 + y / 2) % 256; });
      transform_plane(second.y, [](int luma) { return std::min(3 * luma, 255); }, first.y);
      for (const int c : {1, 2}) {
        transform_plane(first[c], [](int sample) { return 96 + sample / 4; }, first[c]);
        copy_plane(first[c], second[c]);
      }
      const test_frame output = planar(roll, size);
      const std::vector<qz_frame> used(frames, frames + count);
      const std::vector<picture> pictures(used.begin(), used.end());
      const image luma(luma_of(output));
      ASSERT_EQ(qz_lx_chroma_blend_host(used, luma_of(output), output, segments, tone), 0);
      double shoulder = 0;
      if (count > 1) {
        const plain_curve own(tone, 0);
        shoulder = find_shoulder(planes_of(frames[0]), planes_of(frames[1]), own.white, own.lights);
      }
      const plain_curve curve(tone, shoulder);
      expect_planes(output, [&](int channel, int column, int row) {
        return boosted_sample(channel, column, row, [&](int x, int y) {
          return plain_colour(pictures, x, y, luma(x, y), segments, curve);
        });
      });
    }
  });
}

TEST(hdr_stages, light_and_colours_hold_with_any_tone_curve) {
  const auto srgb = [](double light) {
    return light < 0.0031308 ? 12.92 * light : 1.055 * std::pow(light, 1 / 2.4) - 0.055;
  };
  const std::function<double(double)> curves[] = {
      srgb, [](double light) { return std::pow(light, 1 / 2.2); },
      [=](double light) { return srgb(light) * 235 / 255; }};
  qz_lx_chroma_segment segments[2];
  qz_lx_chroma_stages_to_segments(default_config().chroma_stages, segments);
  dice roll;
  for (const auto& curve : curves) {
    const forward_lut codes =
        tabulate<1024>([&](int i) { return std::lround(255 * curve(i / 1023.0)); });
    const int white = codes.back();
    // Two columns for each code up to white, in one colour.
    const auto drawn = [&](auto luma_of_code, int u, int v) {
      const test_frame frame = planar(roll, {2 * white + 2, 2});
      const auto [luma, cb, cr] = planes_of(frame);
      for (int x = 0; x < luma.width; x++) luma[0][x] = luma[1][x] = luma_of_code(x / 2);
      fill_plane(cb, uint8_t(u));
      fill_plane(cr, uint8_t(v));
      return frame;
    };
    const auto blended = [&](const test_frame& dark, const test_frame& others) {
      const test_frame output = drawn(std::identity(), 0, 0);
      const qz_frame frames[] = {dark, others, others};
      EXPECT_EQ(qz_lx_chroma_blend_host(frames, luma_of(output), output, segments, codes), 0);
      return picture(output);
    };

    const test_frame grey = drawn(std::identity(), 128, 128);
    const picture still_grey = blended(grey, grey);
    for (int code = 0; code <= white; code++) EXPECT_NEAR(still_grey.y(2 * code, 0), code, 1);

    const test_frame red = drawn(std::identity(), 100, 200);
    const picture still_red = blended(red, red);
    for (int code = 50; code < 130; code++) EXPECT_NEAR(still_red.y(2 * code, 0), code, 1);

    const test_frame brown = drawn(std::identity(), 122, 133);
    const picture still_brown = blended(brown, brown);
    int lost = 0;
    for (int code = 4; code < 60; code++) {
      lost += std::abs(still_brown.u(code, 0) - 122) + std::abs(still_brown.v(code, 0) - 133);
    }
    EXPECT_LT(lost, 2 * 56);

    const auto at = [](int luma) { return [=](int) { return luma; }; };
    const test_frame gap = drawn(at(3), 110, 165);
    EXPECT_NEAR(blended(gap, gap).y(40, 0), 20, 4) << "a dark gap with the chroma of warm light";
    const picture of_dark_frame = blended(drawn(at(90), 110, 150), drawn(at(white), 128, 128));
    EXPECT_GT(of_dark_frame.v(180, 0), 150) << "where the others are white";
  }
}

// A camera shows the same thing the paler, the more light it gets. Fused to the luma of an exposure
// between theirs, three frames have its colours, too, whether the host knows the curve or not.
TEST(hdr_stages, colours_are_those_of_an_exposure_in_between) {
  dice roll;
  const ruk_size size = {600, 2};
  const auto code = [](double light) {
    const double x = std::pow(std::min(light, 1.0), 1 / 2.2);
    return std::lround(255 * x * x * (3 - 2 * x));
  };
  const forward_lut its_own = tabulate<1024>([&](int i) { return code(i / 1023.0); });
  const std::array sky = {0.4, 0.6, 1.0}, candlelight = {1.0, 0.7, 0.05};
  qz_lx_chroma_segment segments[2];
  qz_lx_chroma_stages_to_segments(default_config().chroma_stages, segments);
  for (const auto& colour : {sky, candlelight}) {
    const auto shot = [&](double exposure) {  // the lighter, the farther to the right
      const test_plane<> rgb[] = {
          {roll, size.width, 2}, {roll, size.width, 2}, {roll, size.width, 2}};
      for (int c = 0; c < 3; c++) {
        generate_plane(rgb[c],
                       [&](int x, int) { return code(exposure * colour[c] * x / size.width); });
      }
      const test_frame frame = planar(roll, size);
      qz_lx_rgb_to_yuv420_sse({rgb[0], rgb[1], rgb[2]}, planes_of(frame));
      return frame;
    };
    const test_frame dark = shot(0.25), middle = shot(1), bright = shot(4), between = shot(0.8);
    for (const forward_lut& curve : {qz_lx_lut_gamma_bt709(), its_own}) {
      const test_frame output = planar(roll, size);
      copy_plane(luma_of(between), luma_of(output));
      qz_lx_chroma_blend_host(std::array<qz_frame, 3>{dark, middle, bright}, luma_of(output),
                              output, segments, curve);
      const picture expected(between), made(output);
      // Of the two brightest channels: a curve says too little about what is nearly black.
      const auto difference = [](triple rgb) {
        std::ranges::sort(rgb);
        return rgb[2] - rgb[1];
      };
      int most = 0;
      for (int x = 0; x < size.width; x++) {
        const int off = difference(made.rgb(x, 0)) - difference(expected.rgb(x, 0));
        most = std::max(most, std::abs(off));
      }
      EXPECT_LE(most, 8);
    }
  }
}

// The dark frame has next to no blue of a cream wall by a lamp, and the middle one much of it. One
// that lies between the two would have 135, and of a yellow wall 35.
TEST(hdr_stages, a_cream_wall_does_not_turn_lemon) {
  qz_lx_chroma_segment segments[2];
  qz_lx_chroma_stages_to_segments(default_config().chroma_stages, segments);
  const auto blue_by = [&](int luma, int u, int v) {
    const test_frame dark = painted({64, 64}, 102, 79, 161);  // R G B = 148 95 15
    const test_frame middle = painted({64, 64}, luma, u, v);
    const test_frame bright = painted({64, 64}, 255, 128, 128);
    const test_frame output = painted({64, 64}, luma - 12, 0, 0);
    qz_lx_chroma_blend_host(std::array<qz_frame, 3>{dark, middle, bright}, luma_of(output), output,
                            segments, qz_lx_lut_gamma_bt709());
    return picture(output).rgb(32, 32)[2];
  };
  EXPECT_NEAR(blue_by(221, 90, 147), 135, 15);  // 248 221 154
  EXPECT_NEAR(blue_by(196, 40, 166), 35, 15);   // 249 199 40
}

// A host's curve may end far below what its frames hold.
TEST(hdr_stages, a_low_white_has_no_shoulder) {
  dice roll;
  const test_frame noise = planar(roll, {64, 64}), black = painted({64, 64}, 0, 128, 128);
  std::array<uint16_t, 256> lights;
  std::iota(lights.begin(), lights.end(), 0);
  EXPECT_EQ(find_shoulder(planes_of(noise), planes_of(black), 20, lights), 0);
}

}  // namespace
