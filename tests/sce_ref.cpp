// The model of the unit's SCE against the chain of kit calls that it shortens, and its tables.
#include "ull/sce_ref.h"

#include "library_test.h"
#include "ull/sce_ref_filters.h"
#include "ull/sce_tables.h"

namespace {

// A plane of the kit's chain. Its views share its samples. There is a spare row: enlarging a
// region of one sample reads beyond the plane, with a weight of 0.
struct image : plane<uint16_t> {
  // The base is built before samples exists, so it starts with a null pointer. One sample more
  // than the spare row lets x0 + 1 be read at its last column. The parentheses at the end zero the
  // memory, so samples that no call writes are 0.
  explicit image(ruk_size size)
      : plane{nullptr, 2 * size.width, size.width, size.height},
        samples(new uint16_t[size.width * (size.height + 1) + 1]()) {
    data = samples.get();
  }
  // Copying the whole image first keeps a share in the samples, so a view may outlive the image it
  // came from. A negative d widens the view into the margin around it; the caller must know that
  // the margin is there.
  image shrunk(int d) const {
    image view = *this;
    static_cast<plane&>(view) = qz_lx_roi_shrink<uint16_t>(*this, d);
    return view;
  }
  // Differences are kept as signed 16-bit patterns in the same unsigned samples. Each kit call
  // must therefore read a plane through the macro, U or S, that suits what was last written to it.
  int16_t* as_signed() const { return reinterpret_cast<int16_t*>(data); }

  std::shared_ptr<uint16_t[]> samples;
};

// Both macros name their argument twice, so it must be free of side effects. A temporary such as
// local.shrunk(40) lives until the kit call returns, which is long enough for its pointer.
#define U(view) (view).data, (view).step
#define S(view) (view).as_signed(), (view).step

// The kit's window sums in doubles, written over the middle of `dst`.
void kit_box(const image& src, const image& dst, int radius) {
  // The multiplier and the final shift stand in for a division by the window's area: 9 * 455 =
  // 4095 and 25 * 164 = 4100 against 4096, and 81 * 202 = 16362 against 16384. The constants fit
  // radii of 1, 2 and 4, no others.
  const int side = 2 * radius + 1, multiplier = radius == 1 ? 455 : radius == 2 ? 164 : 202;
  // The source needs radius valid samples on each side. They are copied out before anything is
  // written, so src and dst may be the same plane.
  const image all = src.shrunk(-radius);
  const int width = all.width, count = width * all.height;
  std::vector<int32_t> words(count);
  std::vector<double> values(count), sums(count), ones(side * side, 1.0);
  int buffer_size = 0;
  ruk_filter_get_buffer_size_64f_c1({side, side}, width, &buffer_size);
  std::vector<uint8_t> buffer(buffer_size + 1);
  ruk_convert_16s32s_c1(S(all), words.data(), 4 * width, all.size());
  ruk_convert_32s64f(words.data(), values.data(), count);
  // The input pointer is at the first inner sample, but the sums are written from the start of
  // their buffer with the same row length. The result for (0, 0) is therefore sums[0], and the
  // ends of the rows stay 0.
  ruk_filter_64f_c1(&values[radius * width + radius], 8 * width, sums.data(), 8 * width, src.size(),
                    ones.data(), {side, side}, {radius, radius}, buffer.data());
  ruk_convert_64f32s_sfs(sums.data(), words.data(), count, ruk_round_nearest_even, 0);
  ruk_mul_c_32s_sfs(words.data(), multiplier, words.data(), count, 0);
  // This is the rounding that shows in the result. For radius 1 and a constant 4080, 4080 * 4095 /
  // 4096 is 4079.004, which gives 4079.
  ruk_convert_32s16s_c1_sfs(words.data(), 4 * width, S(dst), dst.size(), ruk_round_nearest_even,
                            radius == 4 ? 14 : 12);
}

// Takes the nearest sample up or left without averaging: going from 16 columns to 8, column 3 is a
// copy of column 6. Because samples are copied and not mixed, signed bit patterns survive it too.
image plain_decimate(const image& src, ruk_size size) {
  const image low(size);
  const float fx = float(src.width) / size.width, fy = float(src.height) / size.height;
  for (int y = 0; y < low.height; y++) {
    for (int x = 0; x < low.width; x++) low[y][x] = src[int(y * fy)][int(x * fx)];
  }
  return low;
}

// Bilinear enlargement with weights in sixteenths and sample 0 lying on sample 0. Eight times
// larger, column 3 falls at 0.375, so u is 6 and the result is (10 * a + 6 * b) / 16. The last
// columns and rows read one sample past low, so callers pass a view with a ring around it.
image plain_enlarge(const image& low, ruk_size size) {
  const image large(size);
  const float fx = float(low.width) / size.width, fy = float(low.height) / size.height;
  // In the default rounding mode lrint takes ties to the even number, so 2.5 becomes 2, while the
  // lround used for the weights takes ties away from zero.
  const auto mix = [](int a, int b, int u) { return std::lrint((a * (16 - u) + b * u) / 16.0); };
  for (int y = 0; y < size.height; y++) {
    const int y0 = int(y * fy), v = std::lround((y * fy - y0) * 16);
    for (int x = 0; x < size.width; x++) {
      const int x0 = int(x * fx), u = std::lround((x * fx - x0) * 16);
      // Each row is rounded to whole numbers before the two are mixed vertically. Rounding once at
      // the end would give other values.
      large[y][x] = mix(mix(low[y0][x0], low[y0][x0 + 1], u),
                        mix(low[y0 + 1][x0], low[y0 + 1][x0 + 1], u), v);
    }
  }
  return large;
}

// An edge-aware smoothing: from a reduced copy it finds the local mean and the mean absolute
// deviation, turns them into a weight a in 4096ths, and returns mean + a * (in - mean). With a
// mean of 100, an input of 120 and a = 1024 the steps give 30 + 75 = 105.
image kit_filter(const image& in, int s, int r, sce_linear_words words) {
  // The margin in reduced samples: r for each of the two box filters, and one more for the
  // interpolation if there is a reduction. The input must have k << s samples around it: 10 for s
  // = 1 and r = 2, 72 for s = 3 and r = 4.
  const int k = 2 * r + (s != 0);
  const ruk_size low = {(in.width >> s) + 2 * k, (in.height >> s) + 2 * k};
  image x = plain_decimate(in.shrunk(-(k << s)), low).shrunk(r), mean(x.size());
  kit_box(x, mean, r);
  // From here x holds the distance of each sample from its local mean, not the sample itself.
  ruk_abs_diff_16u_c1(U(mean), U(x), U(x), x.size());
  // Both planes are cut to the same smaller region, so that the second box filter finds r finished
  // distances around x and the mean stays aligned with it.
  x = x.shrunk(r);
  mean = mean.shrunk(r);
  kit_box(x, x, r);
  const ruk_size size = x.size();
  image a(size);
  // The gain is a straight line in the mean, g0 at level 0 and g1 at level 1, capped at 4096.
  ruk_mul_c_16u_c1_sfs(U(mean), words.g1 - words.g0, U(a), size, 0);
  ruk_add_c_16u_c1_sfs(U(a), words.g0, U(a), size, 0);
  ruk_threshold_gt_val_16u_c1(U(a), U(a), size, 4096, 4096);
  ruk_mul_16u_c1_sfs(U(a), U(x), U(a), size, 0);
  // The product of gain and deviation is the weight, held between thr0 and thr1. Flat areas have
  // no deviation and so get thr0.
  ruk_threshold_lt_val_gt_val_16u_c1(U(a), U(a), size, words.thr0, words.thr0, words.thr1,
                                     words.thr1);
  // The constant part, mean - a * mean, is prepared at the reduced size, so that two smooth planes
  // are enlarged and the full-size input is used just once, below.
  ruk_mul_16u_c1_sfs(U(a), U(mean), U(x), size, 12);
  ruk_sub_16u_c1_sfs(U(x), U(mean), U(mean), size, 0);
  if (s > 0) {
    // The view leaves out the ring that was computed for this purpose; the enlargement still reads
    // it at the right and bottom.
    a = plain_enlarge(a.shrunk(1), in.size());
    mean = plain_enlarge(mean.shrunk(1), in.size());
  }
  ruk_mul_16u_c1_sfs(U(a), U(in), U(a), in.size(), 12);
  ruk_add_16u_c1_sfs(U(a), U(mean), U(a), in.size(), 0);
  // Keeps the result a valid index for the tables of 256 entries in kit_lookup.
  ruk_threshold_gt_val_16u_c1(U(a), U(a), in.size(), 255, 255);
  return a;
}

image kit_lookup(const image& src, const std::array<uint16_t, 256>& table) {
  const std::vector<int32_t> values(table.begin(), table.end());
  // The table has 256 values but 257 bounds: value i holds from level i up to the next bound, so
  // level 255 needs 256 to close its interval.
  std::vector<int32_t> levels(257);
  std::iota(levels.begin(), levels.end(), 0);
  const image dst(src.size());
  ruk_lut_16u_c1(U(src), U(dst), src.size(), values.data(), levels.data(), 257);
  return dst;
}

// Gives the weight of the coarse detail in 2048ths, from 2048 at black and white to nearly twice
// that at middle levels. It reads 24 samples around the background, three at an eighth of the
// size: one each for the minimum, the box filter and the interpolation.
image kit_middle_gain(const image& background, int h) {
  const image all = background.shrunk(-24);
  image l = plain_decimate(all, {all.width / 8, all.height / 8}), mask(l.size());
  ruk_threshold_lt_val_gt_val_16u_c1(U(l), U(mask), l.size(), h, 1, h, 0);
  // The call before leaves a sample equal to h as it was, and this one turns it into 1. The mask
  // is then 1 up to and including h, and 0 above.
  ruk_threshold_gt_val_16u_c1(U(mask), U(mask), l.size(), h - 1, 1);
  l = l.shrunk(1);
  mask = mask.shrunk(1);
  const image k(l.size());
  // A sample stays 1 if its eight neighbours are also no brighter than h, so the extra gain keeps
  // a distance from highlights.
  ruk_filter_min_16u_c1(U(mask), U(mask), l.size(), {3, 3}, {1, 1});
  ruk_abs_diff_c_16u_c1(U(l), U(k), l.size(), 255);
  // The parabola l * (255 - l) / 8 peaks at 127 * 128 / 8 = 2032. With 2048 added, the largest
  // gain is 4080, one of the constants in the box filter test below.
  ruk_mul_16u_c1_sfs(U(l), U(k), U(l), l.size(), 3);
  ruk_mul_16u_c1_sfs(U(l), U(mask), U(l), l.size(), 0);
  ruk_add_c_16u_c1_sfs(U(l), 2048, U(l), l.size(), 0);
  // Smooths the step that the mask leaves, before it is enlarged.
  kit_box(l.shrunk(1), l.shrunk(1), 1);
  return plain_enlarge(l.shrunk(2), background.size());
}

// Gives the weight of the fine detail in 2048ths from how busy the surroundings are: 0 where they
// are flat, rising in a line to about g at an activity of t. The margin of 40 is five reduced
// samples, 2 + 2 for the box filters and 1 for the interpolation.
image kit_detail_gain(const image& weighted, int t, float g) {
  const image all = weighted.shrunk(-40);
  image r = plain_decimate(all, {all.width / 8, all.height / 8}).shrunk(2);
  const image q(r.size());
  kit_box(r, q, 2);
  // The second operand minus the first: r becomes its own deviation from the mean q. The sign is
  // dropped next, or the deviations would cancel in the second box filter.
  ruk_sub_16s_c1_sfs(S(q), S(r), S(r), r.size(), 0);
  ruk_abs_16s_c1(S(r), S(r), r.size());
  r = r.shrunk(2);
  kit_box(r, r, 2);
  ruk_threshold_gt_16u_c1(U(r), U(r), r.size(), t);
  // The slope is cut to a whole number, so the top may fall a little short: for t = 3 and g = 1.7
  // it is 1160, and 3 * 1160 = 3480 rather than 3481.
  ruk_mul_c_16u_c1_sfs(U(r), int(2048 * g / t), U(r), r.size(), 0);
  ruk_threshold_gt_16u_c1(U(r), U(r), r.size(), int(2048 * g));
  return plain_enlarge(r.shrunk(1), weighted.size());
}

// Pastes the filter's prefix onto the four field names, so WORDS(settings, local) reads
// local_linear_g0 and its companions.
#define WORDS(settings, name)                                                          \
  sce_linear_words {                                                                   \
    settings.name##_linear_g0, settings.name##_linear_g1, settings.name##_linear_thr0, \
        settings.name##_linear_thr1                                                    \
  }

// Splits the luma into a background, a coarse layer and a fine layer, maps the background through
// the curve, and adds the layers back with their gains. The tile must carry 122 samples around it:
// 40 for the gain maps, 72 for the background filter and 10 for the local one.
image kit_luma(const qz_lx_sce_settings& settings, const image& tile) {
  const image source = tile.shrunk(-40);
  const image local = kit_filter(source.shrunk(-72), 1, 2, WORDS(settings, local)).shrunk(72);
  const image background = kit_filter(local, 3, 4, WORDS(settings, global));
  const image global(source.size()), weighted(source.size());
  // Must come before the next call, which overwrites local. The coarse layer is local minus
  // background; after that local becomes the fine layer, source minus local.
  ruk_sub_16s_c1_sfs(S(background), S(local), S(global), source.size(), 0);
  ruk_sub_16s_c1_sfs(S(local), S(source), S(local), source.size(), 0);
  const auto luts = qz_lx_sce_ref_gce_luts(settings.gce_p * 255, settings.gce_y_high * 255);
  const image enhanced = kit_lookup(background, luts.curve).shrunk(40);
  const image gain = kit_lookup(background, luts.gain);
  // A gain of 1024 is 1. This weighted copy serves to measure the activity; the output uses the
  // unweighted layer, since the gain is applied to the sum of both layers further down.
  ruk_mul_16s_c1_sfs(S(local), S(gain), S(weighted), source.size(), 10);

  // The two gain maps have the size of the tile and are reused below as the room for the weighted
  // layers and the result.
  const image s = kit_middle_gain(enhanced, settings.highlights_thr);
  const image r =
      kit_detail_gain(weighted.shrunk(40), settings.de_linear_thr_high, settings.de_max_gain);
  const ruk_size size = tile.size();
  ruk_mul_16s_c1_sfs(S(local.shrunk(40)), S(r), S(r), size, 11);
  ruk_mul_16s_c1_sfs(S(global.shrunk(40)), S(s), S(s), size, 11);
  ruk_add_16s_c1_sfs(S(r), S(s), S(r), size, 0);
  ruk_mul_16s_c1_sfs(S(r), S(gain.shrunk(40)), S(r), size, 10);
  ruk_add_16s_c1_sfs(S(enhanced), S(r), S(s), size, 0);
  // The sum is signed and can leave the range on both sides, so it is clamped before the caller
  // narrows it to 8 bits.
  ruk_threshold_lt_val_gt_val_16s_c1(S(s), S(s), size, 0, 0, 255, 255);
  return s;
}

// The returned view has the size of the tile, with the border still in memory around it, where
// shrunk(-border) can reach. The window may start at negative positions and end past the source.
image with_border(plane<const uint8_t> src, ruk_rect tile, int border) {
  const image all({tile.width + 2 * border, tile.height + 2 * border});
  copy_window(src, {tile.x - border, tile.y - border}, plane<uint16_t>(all));
  return all.shrunk(border);
}

// For a `chroma_sat` of 0.58.
int plain_chroma_gain(int before, int after) {
  static const std::array reciprocal = qz_lx_sce_ref_reciprocal_lut();
  // Brings after / before to 1024ths. The table holds 8192 / level below 128 and 262144 / level
  // from there on, hence the two divisors. For 100 and 150 it is 150 * 82 / 8 = 1537.5, rounded to
  // 1538.
  const int q = std::lrint(after * reciprocal[before] / (before < 128 ? 8.0 : 256.0));
  // Blends the ratio with 1: 593 is the share of 0.58 in 1024ths, and 593 * 741 / 1024 adds about
  // the other 0.42. For q = 1538 the gain is 1320, and for an unchanged 128 it is 1022.
  return std::min<int>(std::lrint((q * 593 + 593 * 741) / 1024.0), 8191);
}

// Three separate planes that start as random samples, with the chroma at half the size, rounded
// down. A picture one pixel wide thus has no chroma samples. The views from planes() are valid as
// long as the picture lives.
struct picture {
  picture(dice& roll, int width, int height)
      : y(roll, width, height), u(roll, width / 2, height / 2), v(roll, width / 2, height / 2) {}
  yuv_planes<uint8_t> planes() const { return {y, u, v}; }
  auto samples() const { return std::array{samples_of(y), samples_of(u), samples_of(v)}; }

  test_plane<> y, u, v;
};

// Patches from black to white, some smooth and some rough: on noise alone every filter passes all.
picture patches(dice& roll, int width, int height) {
  picture result(roll, width, height);
  for (int channel = 0; channel < 3; channel++) {
    const plane<uint8_t> all = result.planes()[channel];
    const tile_grid grid = {all.size(), {53, 37}};
    for (int i = 0; i < grid.count(); i++) {
      // Levels below 0 and above 255 make some patches wholly black or white after the clamp. A
      // noise of 1 leaves a patch flat, since any % 1 is 0; 64 adds 0 to 63.
      const int level = roll.between(-20, 260), noise = 1 << roll.between(0, 6);
      const auto sample = [&](int any) { return std::clamp(level + any % noise, 0, 255); };
      transform_plane(all.region(grid[i]), sample, all.region(grid[i]));
    }
  }
  return result;
}

// The luma is one tile here, whatever the settings say.
void kit_sce(const qz_lx_sce_settings& settings, yuv_planes<uint8_t> src, yuv_planes<uint8_t> dst) {
  // Rounds the size up to a multiple of 8, 203 to 208, so that the reductions by 2 and 8 divide
  // evenly. The surplus is dropped when the result is converted at the size of dst.y.
  const ruk_rect blocks = {0, 0, (src.y.width + 7) & -8, (src.y.height + 7) & -8};
  const image luma = kit_luma(settings, with_border(src.y, blocks, 122));
  ruk_convert_16u8u_c1(U(luma), U(dst.y), dst.y.size());
  // How the plane is cut shows in the result: a tile of one column has 13 samples with its border
  // and is reduced to 6, a factor that is not quite 2.
  const tile_grid grid = {src.u.size(), {448, 448}};
  for (int channel : {1, 2}) {
    for (int i = 0; i < grid.count(); i++) {
      const image clean =
          kit_filter(with_border(src[channel], grid[i], 6), 1, 1, WORDS(settings, chroma));
      ruk_convert_16u8u_c1(U(clean), U(dst[channel].region(grid[i])), clean.size());
    }
    // Needs the finished luma and all the denoised tiles of this channel, because it compares luma
    // before and after and rewrites the chroma in place. Each chroma sample looks at the top left
    // of its four luma pixels.
    generate_plane(dst[channel], [&](int x, int y) {
      const int gain = plain_chroma_gain(src.y[2 * y][2 * x], dst.y[2 * y][2 * x]);
      return std::clamp<int>(std::lrint(gain * (dst[channel][y][x] - 128) / 1024.0) + 128, 0, 255);
    });
  }
}

TEST(sce_ref, is_the_chain_of_kit_calls) {
  const qz_lx_sce_settings usual;
  const qz_lx_sce_settings unusual = {.local_scale = 2,  // the unit has its own scales and radii
                                      .local_linear_g0 = 20,
                                      .local_linear_g1 = 40,
                                      .local_linear_thr0 = 300,
                                      .local_linear_thr1 = 4500,
                                      .global_linear_g0 = 60,
                                      .global_linear_g1 = 61,
                                      .global_linear_thr1 = 3000,
                                      .gce_p = 0.1f,
                                      .highlights_thr = 140,
                                      .de_linear_thr_high = 3,
                                      .de_max_gain = 1.7f,
                                      .chroma_denoise = 0,
                                      .chroma_linear_g0 = 100,
                                      .chroma_linear_g1 = 100,
                                      .roi_ratio = 0};
  const std::tuple<qz_lx_sce_settings, int, int> cases[] = {
      {usual, 1, 1},
      {usual, 2, 3},
      {unusual, 7, 2},
      {usual, 64, 48},
      {unusual, 203, 151},
      {usual, 899, 14},               // the last tile of chroma has one column
      {unusual, 10, 942},             // or an odd number of rows
      {{.roi_ratio = 2}, 257, 259}};  // tiles of 128, and last ones narrower than the border
  dice roll;
  for (const auto& [settings, width, height] : cases) {
    const picture src = patches(roll, width, height);
    // Both pictures start with different noise, so a sample that either side leaves unwritten
    // makes the comparison fail.
    const picture expected(roll, width, height), dst(roll, width, height);
    kit_sce(settings, src.planes(), expected.planes());
    EXPECT_EQ(qz_lx_sce_qve_ref(settings, src.planes(), dst.planes()), rukStsNoErr);
    EXPECT_TRUE(dst.samples() == expected.samples()) << width << " x " << height;
  }
}

TEST(sce_ref, the_filter_also_works_at_full_resolution) {
  dice roll;
  // Without reduction the margin is 2 * 2 = 4, which makes the rooms below 70 + 8 by 41 + 8.
  const image in = with_border(patches(roll, 70, 41).y, {0, 0, 70, 41}, 4), out(in.size());
  const auto signed_view = [](const image& it) {
    return sce_ref_plane{S(it), it.width, it.height};
  };
  const sce_linear_words words = {157, 157, 0, 4096};
  edge_aware_filter_roi(edge_aware_params(0, 2, words), signed_view(in), signed_view(out),
                        filter_rooms({78, 49}));
  EXPECT_EQ(samples_of(out), samples_of(kit_filter(in, 0, 2, words)));
}

// The multipliers are not exact reciprocals, and this pins what that costs: nothing at 8-bit
// levels, one at 4080 with radius 1. The rooms of 9 x 9 just hold the window of radius 4.
TEST(sce_ref, box_filters_almost_keep_a_constant) {
  const int cases[][3] = {
      {1, 100, 100}, {2, 100, 100}, {4, 100, 100}, {2, 255, 255}, {1, 4080, 4079}};
  const filter_rooms rooms({9, 9});
  for (const auto& [radius, value, mean] : cases) {
    fill_plane(rooms[0], value);
    EXPECT_EQ(box_filter_isp_16s(rooms[0], radius, rooms[1])[0][0], mean);
  }
}

TEST(sce_ref, is_the_same_for_any_workers) {
  dice roll;
  const picture src = patches(roll, 260, 250);
  is_the_same_for_any_workers([&] {
    // Made anew for each run from the running dice, so leftovers from an earlier run cannot pass
    // for results.
    const picture dst(roll, 260, 250);
    qz_lx_sce_qve_ref({.roi_ratio = 2}, src.planes(), dst.planes());
    return dst.samples();
  });
}

TEST(sce_ref, tables_and_words_have_their_known_values) {
  // Takes the places by value and replaces each by its table entry, so that a failure prints the
  // values found.
  const auto at = [](const auto& table, std::vector<int> places) {
    for (int& place : places) place = table[place];
    return places;
  };
  const sce_ref_params usual = sce_ref_params_of({});
  EXPECT_EQ(at(usual.gce_curve, {0, 1, 10, 64, 128, 200, 229, 255}),
            std::vector({0, 2, 20, 101, 163, 213, 229, 255}));
  // The gain is curve / level in 1024ths: 101 / 64 gives 1616 and 163 / 128 gives 1304. Level 0
  // has no such ratio and gets 8191.
  EXPECT_EQ(at(usual.gce_gain, {0, 1, 4, 5, 64, 128, 229}),
            std::vector({8191, 2048, 2048, 2253, 1616, 1304, 1024}));
  EXPECT_EQ(at(qz_lx_sce_ref_reciprocal_lut(), {0, 1, 2, 3, 127, 128, 129, 255}),
            std::vector({8191, 8191, 4096, 2731, 65, 2048, 2032, 1028}));
  EXPECT_EQ(std::pair(usual.chroma_sat, usual.chroma_offset), std::pair(593, 741));

  const sce_ref_params strong = sce_ref_params_of({.gce_p = 0.1f, .de_max_gain = 1});
  EXPECT_EQ(at(strong.gce_curve, {10, 128}), std::vector({33, 179}));
  EXPECT_EQ(strong.gce_gain[1], 4096);
  EXPECT_EQ(std::pair(strong.de_gain_slope, strong.de_max_gain), std::pair(102, 2048));

  // With the curve off each level maps to itself, and the gain is 1024, that is 1, except at level
  // 0.
  const sce_ref_params off = sce_ref_params_of({.gce_y_high = gce_y_high_off});
  EXPECT_EQ(at(off.gce_curve, {0, 1, 2, 100}), std::vector({0, 1, 2, 100}));
  EXPECT_EQ(at(off.gce_gain, {0, 1, 100}), std::vector({8191, 1024, 1024}));
  EXPECT_EQ(sce_ref_params_of({.gce_p = 0}).gce_curve[1], 29);  // not the logarithm of 0
}

// In a flat picture both detail layers are 0, so the luma is just the curve's value. That isolates
// the chroma gain: U at 128 has no colour to scale, and V lies 16 below it, so it moves by gain *
// 16 / 1024 = gain / 64.
TEST(sce_ref, a_flat_picture_follows_the_curve_that_it_is_given) {
  const int cases[][3] = {{100, 100, 1023}, {128, 128, 1022}, {100, 150, 1320},
                          {50, 200, 2803},  {200, 100, 726},  {1, 200, 8191}};
  dice roll;
  for (const auto& [before, after, gain] : cases) {
    EXPECT_EQ(plain_chroma_gain(before, after), gain);
    const picture src(roll, 4, 2), dst(roll, 4, 2);
    fill_plane(src.y, before);
    fill_plane(src.u, 128);
    fill_plane(src.v, 128 - 16);
    sce_ref_params params = sce_ref_params_of({});
    // Changes one entry after the tables were derived. The gain table still belongs to the old
    // curve, which does not matter here as it multiplies zeros.
    params.gce_curve[before] = after;
    run_sce_ref(params, src.planes(), dst.planes());
    EXPECT_EQ(samples_of(dst.y), std::vector<uint8_t>(8, after));
    EXPECT_EQ(samples_of(dst.u), std::vector<uint8_t>(2, 128));
    EXPECT_EQ(samples_of(dst.v), std::vector<uint8_t>(2, 128 - std::lrint(gain / 64.0)));
  }
}

TEST(sce_ref, without_memory_the_luma_is_copied_and_the_chroma_fails) {
  dice roll;
  const picture src = patches(roll, 30, 20);
  test_log log;
  // Fails one allocation after the other until a run needs fewer than index + 1 of them.
  for (int index = 0;; index++) {
    const picture dst(roll, 30, 20);
    // Declared after dst, so that the picture's own allocations are not the ones that fail.
    const failing_allocation failure(index);
    const ruk_status status = qz_lx_sce_qve_ref({}, src.planes(), dst.planes());
    if (!failure.happened()) break;
    // The first two allocations belong to the luma, whose failure is logged but still reported as
    // success, with the source copied. Later failures belong to the chroma and are returned as
    // errors.
    const bool in_luma = index < 2;
    EXPECT_EQ(status, in_luma ? rukStsNoErr : rukStsErr);
    EXPECT_EQ(samples_of(dst.y) == samples_of(src.y), in_luma);
    EXPECT_EQ(log.take().back(), in_luma ? "[SCE:qz_lx_sce_qve_ref:] SCE failed."
                                         : "[SCE:qz_lx_sce_qve_ref:] Chroma denoising failed.");
  }
}

}  // namespace
