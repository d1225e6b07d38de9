// Deghosting on the reference target, against its steps taken one by one on whole images.
#include "hdr/deghost_ref.h"

#include <cmath>
#include <set>

#include "hdr/deghost_ref_maps.h"
#include "hdr/pyramid_blend.h"
#include "library_test.h"
#include "registration/gaussian_pyramid.h"
#include "registration/laplacian_pyramid.h"
#include "util/color_planes.h"
#include "util/plane_filters.h"
#include "util/plane_ops.h"
#include "util/resize_plane.h"
#include "util/scalar_math.h"

namespace {

using image = test_plane<>;
using view = plane<const uint8_t>;

int rne(int value, int shift) { return qz_lx_round_shift(value, shift); }

template <class Rule>
image drawn(ruk_size size, Rule rule) {
  // The generator merely serves the constructor, as each pixel is overwritten below. Rules may
  // return values out of range, which are clamped.
  static dice roll;
  image made(roll, size.width, size.height);
  for (int y = 0; y < size.height; y++) {
    for (int x = 0; x < size.width; x++) made[y][x] = std::clamp<int>(rule(x, y), 0, 255);
  }
  return made;
}

// Results start out as an even 77, so that pixels left unwritten can be told from noise or black.
image flat(ruk_size size, int value = 77) {
  return drawn(size, [=](int, int) { return value; });
}

// Rounds down, so the chroma of a 3 x 3 picture is a single pixel.
ruk_size half_of(ruk_size size) { return {size.width / 2, size.height / 2}; }

struct picture {
  image y, u, v;

  explicit picture(ruk_size size) : y(flat(size)), u(flat(half_of(size))), v(flat(half_of(size))) {}
  yuv_planes<uint8_t> planes() const { return {y, u, v}; }
  auto samples() const { return std::array{samples_of(y), samples_of(u), samples_of(v)}; }
};

struct rgb_picture {
  image r, g, b;

  // The red plane is declared first and so exists when the other two ask for its size.
  explicit rgb_picture(const picture& from)
      : r(flat(from.y.size())), g(flat(r.size())), b(flat(r.size())) {
    qz_lx_yuv420_to_rgb(from.planes(), planes());
  }
  rgb_planes<uint8_t> planes() const { return {r, g, b}; }
};

// Noisy patches, of which some differ between the frames. The first is a highlight that is hidden.
struct frame_pair {
  picture reference, other;

  frame_pair(dice& roll, ruk_size size) : reference(size), other(size) {
    for (int c = 0; c < 3; c++) {
      const plane<uint8_t> a = reference.planes()[c], b = other.planes()[c];
      // Chroma patches have half the side and so cover the same places as those of luma. Their
      // levels stay between 110 and 155, which keeps the colours pale.
      const int side = c == 0 ? 30 : 15, low = c == 0 ? 0 : 110;
      // One more patch than fits takes in what is left at the right and bottom edges.
      const ruk_size patches = {a.width / side + 1, a.height / side + 1};
      const image level = drawn(patches, [&](int x, int y) {
        return c + x + y == 0 ? 255 : roll.between(low, 265 - low);
      });
      const image moved = drawn(patches, [&](int x, int y) {
        // The division by 4 gives 1 just for a draw of 4, so most patches keep their level and a
        // minority shifts by up to 25. The first luma patch drops from 255 to 90.
        return c + x + y == 0 ? 90 : level[y][x] + roll.between(0, 4) / 4 * roll.between(-25, 25);
      });
      for (int y = 0; y < a.height; y++) {
        for (int x = 0; x < a.width; x++) {
          a[y][x] = std::clamp(level[y / side][x / side] + roll.between(-4, 4), 0, 255);
          b[y][x] = std::clamp(moved[y / side][x / side] + roll.between(-4, 4), 0, 255);
        }
      }
    }
  }

  qz_lx_algo_status deghost(const picture& dst, const qz_lx_deghost_params& params) const {
    return qz_lx_deghost_selection_blend(reference.planes(), other.planes(), dst.planes(), params);
  }
};

qz_lx_deghost_params some_params(dice& roll, int direction, int form, int selection_mode) {
  qz_lx_deghost_params params =
      qz_lx_init_deghost_params(qz_lx_deghost_default_config(direction), {}, {}, form);
  params.selection_mode = selection_mode;
  for (int c = 0; c < 3; c++) {
    // The tables and bounds that came from empty histograms are replaced. Levels move by 2 at
    // most, so an unmoved patch stays close to its match.
    for (int v = 0; v < 256; v++) params.luts[c][v] = std::clamp(v + roll.between(-2, 2), 0, 255);
    params.ref_bounds[c] = {roll.between(0, 40), roll.between(190, 230)};
    params.other_bounds[c] = {roll.between(0, 40), roll.between(190, 230)};
  }
  return params;
}

// The steps, with the general filters and resizes of the library and the kit.
struct plain_deghost {
  // Form 0 is the integer arithmetic, written out below; any other form goes through the kit. The
  // parameters are held by reference and must outlive this object.
  const qz_lx_deghost_params& params;

  image blurred(view from) const {
    // Four ones and a shift by 2 make the mean of a 2 x 2 block.
    constexpr int32_t ones[] = {1, 1, 1, 1};
    image to = flat(from.size());
    qz_lx_filter_plane_bordered(from, to, {ones, {2, 2}, {0, 0}, 2}, ruk_border_repl, 0,
                                params.form != 0);
    return to;
  }

  static image resized(view from, ruk_size size) {
    image to = flat(size);
    qz_lx_resize_plane(from, to, ruk_interp_nearest, ruk_border_repl);
    return to;
  }

  // Blurring first makes each pixel that the nearest resize keeps stand for four.
  image halved(view from) const { return resized(blurred(from), half_of(from.size())); }

  image doubled(view from, ruk_size size) const {
    // Twice the half of an odd side is one pixel short, so the window repeats the last column or
    // row: 3 becomes 1, then 2, then 3 again. The blur softens the steps between doubled pixels.
    const image whole = flat(size);
    copy_window<uint8_t, uint8_t>(resized(from, {2 * from.width, 2 * from.height}), {0, 0}, whole);
    return blurred(whole);
  }

  static image by_the_kit(view from, int side, int gain, int flip = 0) {
    int bytes;
    ruk_filter_box_border_get_buffer_size(from.size(), {side, side}, ruk_8u, 1, &bytes);
    const image mean = flat(from.size());
    // Pixels beyond the edge count as black, so an erosion also eats into a ghost that touches the
    // edge of the map.
    const uint8_t zero = 0;
    ruk_filter_box_border_8u_c1(from.data, from.step, mean.data, mean.step, from.size(),
                                {side, side}, ruk_border_const, &zero,
                                std::vector<uint8_t>(bytes).data());
    return drawn(from.size(), [&](int x, int y) {
      // A flip of 255 inverts before and after the gain, which turns growing into shrinking. A
      // gain of 16 is 1: with 32 and a mean of 200, the inverse 55 doubles to 110 and comes back
      // as 145.
      return flip ^ std::min(rne((flip ^ mean[y][x]) * gain, 4), 255);
    });
  }

  image filtered(view from, int side, int gain, int flip = 0) const {
    if (params.form != 0) return by_the_kit(from, side, gain, flip);
    // The shifts belong to the sides 3, 5 and 9, the ones used with this function; the side of 11
    // in selection() goes to the kit directly.
    const int shift = side == 3 ? 3 : side == 5 ? 4 : 6;
    return drawn(from.size(), [&](int x, int y) {
      int sum = 0;
      for (int j = y - side / 2; j <= y + side / 2; j++) {
        for (int i = x - side / 2; i <= x + side / 2; i++) {
          sum += flip ^ (i >= 0 && j >= 0 && i < from.width && j < from.height ? from[j][i] : 0);
        }
      }
      // The factor makes up for dividing by a power of two instead of the area. For side 3 and
      // gain 16 it is 8192 / 9 = 910: a full sum of 2295 shifts to 287, and 287 * 910 / 1024 is
      // 255 again.
      return flip ^
             std::min(rne(rne(sum, shift) * ((64 << shift) * gain / (side * side)), 10), 255);
    });
  }

  // The magnitude of Y, U or V. The order of the kit's sums depends on the processor.
  int distance(int k, std::array<int16_t, 3> d) const {
    const int16_t* const row = rgb_to_yuv_matrix.rows[k];
    if (params.form == 0) return rne(std::abs(row[0] * d[0] + row[1] * d[1] + row[2] * d[2]), 12);
    constexpr float matrix[3][4] = {
        {0.299f, 0.587f, 0.114f}, {-0.16874f, -0.33126f, 0.5f}, {0.5f, -0.41869f, -0.08131f}};
    int16_t* const planes[] = {&d[0], &d[1], &d[2]};
    // Runs one pixel through the kit as planes of 1 x 1 with rows of 2 bytes. The array came by
    // value, so writing the result over it does not reach the caller.
    ruk_color_matrix32f_16s_p3(planes, 2, planes, 2, {1, 1}, matrix);
    return std::abs(d[k]);
  }

  int on_ramp(int distance, ghost_ramp ramp) const {
    // This also settles a ramp without width: when high is not above low, each distance returns
    // here and the ramp is a plain step.
    if (distance < ramp.low || distance >= ramp.high) return distance < ramp.low ? 0 : 255;
    // With low 5, high 17, gain 2720 and shift 7, a distance of 8 gives 3 * 2720 / 128 = 63.75, so
    // 64.
    if (params.form == 0) return rne((distance - ramp.low) * ramp.gain, ramp.shift);
    // The top level is 256 because the upper end of an interval does not belong to it, and 255
    // still has to.
    const int32_t levels[] = {0, ramp.low, ramp.high, 256}, values[] = {0, 0, 255, 255};
    uint8_t value = distance;
    ruk_lut_linear_8u_c1(&value, 1, &value, 1, {1, 1}, values, levels, 4);
    return value;
  }

  std::array<image, 2> ghosts(const rgb_picture& other, const rgb_picture& matched) const {
    const image o[] = {halved(other.r), halved(other.g), halved(other.b)};
    const image m[] = {halved(matched.r), halved(matched.g), halved(matched.b)};
    const auto valid = [&](int c, int x, int y) {
      bool saturated = false;
      for (int k = 0; k < 3; k++) {
        // A channel drops out when it is bright in both frames, or, with joint_saturation, when
        // any channel is. Being bright in one frame alone is still a valid difference.
        saturated |= (k == c || params.joint_saturation) &&
                     o[k][y][x] >= params.ref_bounds[k].high &&
                     m[k][y][x] >= params.other_bounds[k].high;
      }
      return !saturated &&
             (o[c][y][x] >= params.ref_bounds[c].low || m[c][y][x] >= params.other_bounds[c].low);
    };
    const auto difference = [&](int x, int y) {
      std::array<int16_t, 3> rgb;
      // An invalid channel counts as having no difference, so it cannot raise a ghost by itself.
      for (int c = 0; c < 3; c++) rgb[c] = (m[c][y][x] - o[c][y][x]) * valid(c, x, y);
      return rgb;
    };
    const ruk_size half = o[0].size();
    const image green = drawn(half, [&](int x, int y) { return 255 * valid(1, x, y); });
    // A gain of 22 / 16 gives full trust once about three quarters of the 5 x 5 pixels around are
    // valid. Without the map, trust is 255 throughout.
    const image trust = params.reliability_map ? filtered(green, 5, 22) : flat(half, 255);
    const auto map = [&](int u, int v, ghost_ramp ramp, int erode_gain, int dilate_gain) {
      const image raw = drawn(half, [&](int x, int y) {
        const auto rgb = difference(x, y);
        return on_ramp(std::max(distance(u, rgb), distance(v, rgb)), ramp);
      });
      const image soft =
          filtered(filtered(filtered(raw, 3, erode_gain, 255), 9, dilate_gain), 9, 16);
      // Full ghost and full trust give 255 * 255 / 256 = 254, the highest weight there is.
      return drawn(half, [&](int x, int y) { return rne(soft[y][x] * trust[y][x], 8); });
    };
    // Luma depends on the distance in Y and is brought to full size. Chroma takes the larger of U
    // and V and stays at half size, as its planes do.
    return {doubled(map(0, 0, params.luma_ramp, params.luma_erode_gain, params.luma_dilate_gain),
                    other.r.size()),
            map(1, 2, params.chroma_ramp, params.chroma_erode_gain, params.chroma_dilate_gain)};
  }

  image selection(view other, view matched, view ghost) const {
    const int high = params.other_bounds[1].high;
    const auto grown = [&](auto is_set) {
      // One set pixel among 121 gives a mean of about 2, which the gain of 255 lifts to the limit.
      // So each set pixel grows into a full square of 11 x 11.
      return by_the_kit(drawn(other.size(), [&](int x, int y) { return 255 * is_set(x, y); }), 11,
                        255 * 16);
    };
    const image near =
        grown([&](int x, int y) { return other[y][x] < high && matched[y][x] > high; });
    // The smaller of the two has to pass 25, so a place is selected where a hidden highlight is
    // near and a ghost is seen as well.
    return filtered(grown([&](int x, int y) { return std::min(near[y][x], ghost[y][x]) > 25; }), 9,
                    16);
  }

  picture result(const frame_pair& frames) const {
    const rgb_picture rgb(frames.reference);
    for (int c = 0; c < 3; c++) {
      const plane<uint8_t> channel = rgb.planes()[c];
      const auto match = [&](int level) { return params.luts[c][level]; };
      // The reference is brought to the levels of the other frame in place, and both the ghost
      // maps and the matched picture are made from that.
      transform_plane(channel, match, channel);
    }
    const auto [luma, chroma] = ghosts(rgb_picture(frames.other), rgb);
    const picture matched(luma.size());
    qz_lx_rgb_to_yuv420(rgb.planes(), matched.planes());
    picture mixed(luma.size());
    for (int c = 0; c < 3; c++) {
      qz_lx_blend_8u(matched.planes()[c], frames.other.planes()[c], c == 0 ? luma : chroma,
                     mixed.planes()[c], 8);
    }
    if (params.selection_mode != 1) return mixed;

    const image full = selection(frames.other.y, matched.y, luma), half = halved(full);
    // This lies in the first patch, a highlight of 255 that is 90 in the other frame. It makes
    // sure that the comparison covers a selection that is not empty.
    EXPECT_EQ(full[10][10], 255);
    picture selected(luma.size());
    for (int c = 0; c < 3; c++) {
      // Where the selection is high, the pixels of the reference return with their own levels.
      // Chroma needs the allowance of 1, since sides from 128 on are refused without it.
      pyramid_blend_8u_p1(frames.reference.planes()[c], mixed.planes()[c], c == 0 ? full : half,
                          selected.planes()[c], c > 0);
    }
    return selected;
  }
};

TEST(deghost_ref, gives_what_its_steps_give) {
  const struct {
    ruk_size size;
    int selection_mode;
  } cases[] = {{{2, 2}, 0},    {{3, 3}, 0},     {{2, 41}, 0},   {{163, 120}, 2},
               {{120, 91}, 0}, {{2071, 26}, 0}, {{259, 257}, 1}};
  dice roll;
  for (const auto& [size, selection_mode] : cases) {
    const frame_pair frames(roll, size);
    // Forms 1 and 7 both take the path through the kit in plain_deghost, and form 0 takes the
    // integer one.
    for (const auto& [direction, form] : {std::pair{-2, 0}, {2, 0}, {-2, 1}, {2, 7}}) {
      const qz_lx_deghost_params params = some_params(roll, direction, form, selection_mode);
      with_both_builds([&] {
        const picture made(size);
        EXPECT_EQ(frames.deghost(made, params), QZ_LX_ALGO_OK);
        EXPECT_TRUE(made.samples() == plain_deghost{params}.result(frames).samples())
            << size.width << " x " << size.height << ", pair " << direction << ", form " << form;
      });
    }
  }
}

TEST(deghost_ref, is_the_same_for_any_workers) {
  dice roll;
  const frame_pair frames(roll, {2050, 1030});
  const qz_lx_deghost_params params = some_params(roll, -2, 0, 0);
  const picture made(frames.other.y.size());
  is_the_same_for_any_workers([&] {
    // Clears the luma of the run before, so that rows which no worker writes cannot pass as its
    // results.
    fill_plane<uint8_t>(made.y, 0);
    EXPECT_EQ(frames.deghost(made, params), QZ_LX_ALGO_OK);
    return made.samples();
  });
}

TEST(deghost_ref, a_sure_ghost_has_the_weight_254_and_a_gain_of_0_leaves_none) {
  dice roll;
  qz_lx_deghost_params params = some_params(roll, 2, 0, 0);
  // Both levels lie above any low bound the dice can give, at most 40, and below any high one, at
  // least 190. So the pixels are valid in each run.
  const image grey = flat({64, 64}, 100), red = flat({64, 64}, 180);
  const picture maps({64, 64});
  const auto centres = [&](view matched_red) {
    qz_lx_deghost_maps({grey, grey, grey}, {matched_red, grey, grey}, maps.y, maps.u, params);
    // The two points are the same place at full and at half size, far from the edges where the
    // filters take in black.
    return std::pair<int, int>(maps.y[32][32], maps.u[16][16]);
  };
  EXPECT_EQ(centres(grey), std::pair(0, 0));
  EXPECT_EQ(centres(red), std::pair(254, 254));
  // Takes away the luma map alone, as chroma has a dilation gain of its own.
  params.luma_dilate_gain = 0;
  EXPECT_EQ(centres(red), std::pair(0, 254));
}

TEST(deghost_ref, a_selection_needs_sides_of_256) {
  dice roll;
  // The last size shows that one side of 255 is enough to fail, however long the other is.
  for (const ruk_size size : {ruk_size{2, 2}, {3, 5}, {300, 255}}) {
    const frame_pair frames(roll, size);
    test_log log;
    EXPECT_EQ(frames.deghost(picture(size), some_params(roll, 2, 0, 1)), QZ_LX_ALGO_FAILED);
    const char* const line =
        "[QZ_LX_DEGHOST:pyramid_blend_8u_p1:] Building Gaussian pyramid failed.";
    const auto is_it = [=](const std::string& logged) { return logged.starts_with(line); };
    // One line for each of Y, U and V: a plane that fails does not keep the next from being tried.
    EXPECT_EQ(std::ranges::count_if(log.take(), is_it), 3);
  }
}

TEST(deghost_ref, fails_whichever_allocation_fails) {
  dice roll;
  const frame_pair frames(roll, {256, 256});
  const qz_lx_deghost_params params = some_params(roll, 2, 0, 1);
  const picture made({256, 256});
  // Behind these come the many of the pyramids' levels.
  for (int index = 0; index < 20; index++) {
    // The object lasts for one round. The pictures and parameters are made before the loop, so the
    // count covers the allocations of the call itself.
    const failing_allocation failure(index);
    // The first seven belong to the deghosting and are reported as missing memory; those after
    // them happen inside the blend, whose errors come back as a plain failure.
    EXPECT_EQ(frames.deghost(made, params), index < 7 ? QZ_LX_ALGO_NO_MEMORY : QZ_LX_ALGO_FAILED);
  }
}

TEST(deghost_ref, dumps_its_steps) {
  dice roll;
  const frame_pair frames(roll, {8, 6});
  // The status is ignored on purpose: the picture is too small for the pyramids of a selection,
  // but the steps before them are still dumped.
  const auto deghost = [&] { frames.deghost(picture({8, 6}), some_params(roll, -2, 0, 1)); };
  EXPECT_EQ(names_dumped_by(2, deghost),
            std::set<std::string>{"blending_selection_map_2_and_8x6.pgm"});
  const std::set<std::string> all = names_dumped_by(3, deghost);
  EXPECT_EQ(all.size(), 39u);
  for (const char* name : {"target_B_8x6.pgm", "matched_RGB_8x6.ppm", "matched_V_4x3.pgm",
                           "exclusion_mask_R_4x3.pgm", "diff_U_4x3.pgm", "smooth_UV_4x3.pgm"}) {
    EXPECT_TRUE(all.contains(name)) << name;
  }
}

// The pyramid blend -------------------------------------------------------------------------------

qz_frame frame_of(plane<uint8_t> from) {
  // A view that owns nothing, so the plane has to outlive the frame.
  return {from.data, 0, from.width, from.height, qz_frame_format_raw, from.step, 0};
}

TEST(pyramid_blend, mixes_every_level_by_the_weights_of_that_level) {
  dice roll;
  // The levels of the second reach beyond the width of its level 0.
  for (const auto& [size, allowance] : {std::pair{ruk_size{256, 257}, 0}, {{131, 129}, 1}}) {
    const auto [width, height] = size;
    const image first(roll, width, height), second(roll, width, height);
    // A slanted ramp that is clamped at both ends, so there are areas of weight 0 and 255 with all
    // kinds of mixtures between them.
    const image weight = drawn(size, [](int x, int y) { return 4 * x - 3 * y; });
    const auto pyramid = [&](qz_frame_format format) {
      owned_frame made = alloc_pyramid_frame(size, 8, pyramid_layout::five_taps, format);
      // The mix below runs over the whole extent, including gaps between the levels, which
      // therefore need defined values.
      std::memset(made->data, 0, made->size);
      return made;
    };
    const owned_frame a = pyramid(qz_frame_format_raw16), b = pyramid(qz_frame_format_raw16);
    const owned_frame g = pyramid(qz_frame_format_raw);
    qz_lx_build_laplacian_pyramid(frame_of(first), 8, 5, *a);
    qz_lx_build_laplacian_pyramid(frame_of(second), 8, 5, *b);
    qz_lx_build_gaussian_pyramid(frame_of(weight), 8, 5, allowance, *g);
    const ruk_size all = pyramid_extent(size, 8, pyramid_layout::five_taps);
    // Each product is rounded by itself. With 100, 200 and a weight of 255 this gives 200 + 100 -
    // 199 = 101; equal inputs stay as they are under any weight, and a weight of 0 leaves the
    // second untouched.
    const auto mix = [](int l1, int l2, int w) { return l2 + rne(l1 * w, 8) - rne(l2 * w, 8); };
    transform_plane(pyramid_base<int16_t>(*b, all), mix, pyramid_base<int16_t>(*a, all),
                    pyramid_base<int16_t>(*b, all), pyramid_base<uint8_t>(*g, all));
    const image expected = flat(size), made = flat(size);
    qz_lx_reconstruct_laplacian_pyramid(*b, 8, 5, frame_of(expected));

    EXPECT_EQ(pyramid_blend_8u_p1(first, second, weight, made, allowance), rukStsNoErr);
    EXPECT_TRUE(samples_of(made) == samples_of(expected));
    // With no weight anywhere, taking the second image apart and putting it together again must
    // give back each pixel.
    EXPECT_EQ(pyramid_blend_8u_p1(first, second, flat(size, 0), made, allowance), rukStsNoErr);
    EXPECT_TRUE(samples_of(made) == samples_of(second));
  }
}

TEST(pyramid_blend, writes_nothing_when_it_fails) {
  const image source = flat({128, 128}, 200), made = flat({128, 128});
  // Sides of 128 are too small without the allowance, while the calls below pass 1 and can
  // succeed.
  EXPECT_EQ(pyramid_blend_8u_p1(source, source, source, made, 0), rukStsBadArgErr);
  for (int index = 0;; index++) {
    // Checks what the round before has left. It has to stand ahead of the failing allocation, as
    // the images compared here need memory too.
    ASSERT_TRUE(samples_of(made) == samples_of(flat({128, 128}))) << index;
    const failing_allocation failure(index);
    const ruk_status status = pyramid_blend_8u_p1(source, source, source, made, 1);
    EXPECT_EQ(status < 0, failure.happened());
    // Ends the loop once the index lies beyond the last allocation of the call, which has then
    // succeeded and written its result.
    if (!failure.happened()) break;
  }
}

}  // namespace
