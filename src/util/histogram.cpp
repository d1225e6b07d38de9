// Counting through the kit, and the sums and searches on what was counted.
#include "util/histogram.h"

#include <algorithm>
#include <cstdlib>
#include <numeric>

#include "kit/stat/histogram.h"
#include "util/owned_plane.h"
#include "util/plane_ops.h"

namespace {

// Asks the kit for its sizes, allocates by them, sets up the uniform spec, reads the levels back
// and only then counts. `levels` sets the resolution: n levels bound n - 1 bins, so `bins` needs
// room for levels.size() - 1 counts.
template <class T, class Count>
ruk_status count_with(const Count& count, log_source source, plane<const T> image, float lower,
                      float upper, int32_t* bins, std::span<int32_t> levels) {
  constexpr ruk_data_type type = sizeof(T) == 1 ? ruk_8u : ruk_16u;
  const int32_t n = levels.size();
  const auto float_levels = new_array<float>(n);
  LX_CHECK(float_levels, rukStsNoMemErr, source, "Out of memory!");

  int32_t spec_size, buffer_size;
  // The sizes depend on sample type, image size and number of levels, so they have to be known
  // before the two allocations below.
  LX_CHECK_KIT(
      ruk_histogram_get_buffer_size(type, image.size(), &n, 1, true, &spec_size, &buffer_size),
      source);
  const auto spec_bytes = new_array<uint8_t>(spec_size);
  const auto buffer = new_array<uint8_t>(buffer_size);
  LX_CHECK(spec_bytes && buffer, rukStsNoMemErr, source, "Out of memory!");

  const auto spec = reinterpret_cast<ruk_histogram_spec*>(spec_bytes.get());
  float* const spread = float_levels.get();
  LX_CHECK_KIT(ruk_histogram_uniform_init(type, &lower, &upper, &n, 1, spec), source);
  LX_CHECK_KIT(ruk_histogram_get_levels(spec, &spread), source);
  // The kit gives levels as floats, and this copy drops their fractions: five levels from 0 to 10
  // come out as 0, 2, 5, 7, 10.
  std::copy_n(spread, n, levels.begin());
  return count(image.data, image.step, image.size(), reinterpret_cast<uint32_t*>(bins), spec,
               buffer.get());
}

// The running sum of the bins' shares of `total`, scaled to `bits`.
void accumulate_shares(const int32_t* bins, int count, int32_t total, int bits, int32_t* table) {
  // `total` divides every bin and so must not be 0. With bins 1, 1, 2, a total of 4 and 8 bits,
  // the sums 0.25, 0.5 and 1 become 63, 127 and 255.
  const float scale = (1 << bits) - 1;
  float sum = 0;
  for (int i = 0; i < count; i++) {
    sum += float(bins[i]) / float(total);
    table[i] = int32_t(sum * scale);
  }
}

// Moves at least `mass` pixels from the first of 256 bins into the next one: how far in that is.
template <class Bins>
int pile_up(Bins bins, int32_t mass) {
  // Each step carries all that was piled up so far, so `moved` is a running sum. Bins 3, 4, 5 with
  // a mass of 6 become 0, 0, 12, and the result is 2. A mass of 0 moves nothing, and bin 255 is
  // never emptied.
  int end = 0;
  for (int32_t moved = 0; moved < mass && end < 255; end++) {
    moved = bins[end];
    bins[end + 1] += std::exchange(bins[end], 0);
  }
  return end;
}

// Clips the tails at which the two iterators stand, by the heavier of their first `length` bins.
template <class Bins>
int clip_tail(Bins a, Bins b, int length) {
  // The mass is taken from both histograms before either changes. Each then loses at least that
  // much, but may stop at a different bin; only the end of `a` is returned.
  const int32_t mass = std::max(std::reduce(a, a + length), std::reduce(b, b + length));
  pile_up(b, mass);
  return pile_up(a, mass);
}

}  // namespace

ruk_status compute_histogram(plane<const uint8_t> image, int32_t lower, int32_t upper,
                             int32_t* bins, std::span<int32_t> levels) {
  return count_with(ruk_histogram_8u_c1, QZ_LX_LOGGER.as(__func__), image, lower, upper, bins,
                    levels);
}

ruk_status compute_histogram_16u(plane<const uint16_t> image, int32_t lower, int32_t upper,
                                 int32_t* bins, std::span<int32_t> levels) {
  return count_with(ruk_histogram_16u_c1, QZ_LX_LOGGER.as(__func__), image, lower, upper, bins,
                    levels);
}

int qz_lx_compute_histogram(plane<const uint8_t> image, qz_lx_hist256& out, bool half) {
  const auto count = [&](plane<const uint8_t> pixels) {
    // The upper bound is 256, not 255: 257 levels then lie exactly 1 apart, and the value 255 has
    // a bin of its own.
    return compute_histogram(pixels, 0, 256, out.bins, out.levels) == rukStsNoErr;
  };
  // The product is formed in 64 bits. For even sides the shift gives the size of the quarter
  // plane: 8 x 6 has 48 >> 2 = 12 pixels, as 4 x 3 has.
  out.total = (int64_t(image.width) * image.height) >> (half ? 2 : 0);
  if (!half) return count(image) ? 0 : -1;

  const owned_plane<uint8_t> corners(image.width / 2, image.height / 2);
  LX_CHECK(corners, -1, QZ_LX_LOGGER, "Out of memory!");
  generate_plane(corners, [=](int x, int y) { return image[2 * y][2 * x]; });
  LX_CHECK(count(corners), -1, QZ_LX_LOGGER, "Histogram computation error.");
  return 0;
}

void qz_lx_hist256_cdf_lut_bits(qz_lx_hist256& histogram, int bits) {
  accumulate_shares(histogram.bins, 256, histogram.total, bits, histogram.lut);
  histogram.bits = bits;
}

std::array<uint8_t, 2> qz_lx_hist256_clip_tails(std::span<int32_t, 256> a,
                                                std::span<int32_t, 256> b, uint8_t low,
                                                uint8_t high) {
  const uint8_t first = clip_tail(a.begin(), b.begin(), low);
  // Reverse iterators make value 255 the first bin, so the distance is subtracted from 255. A
  // `high` of 250 sums the five bins 251 to 255.
  const uint8_t last = 255 - clip_tail(a.rbegin(), b.rbegin(), 255 - high);
  return {first, last};
}

std::optional<qz_lx_histogram> qz_lx_histogram_alloc(int bits, int count) {
  qz_lx_histogram made = {new_array<int32_t>(count), new_array<int32_t>(count),
                          new_array<int32_t>(int64_t(count) + 1), count, bits};
  if (!made.bins || !made.cdf || !made.levels) return std::nullopt;
  return made;
}

void qz_lx_histogram_cdf(qz_lx_histogram& histogram, int bits, int32_t total) {
  accumulate_shares(histogram.bins.get(), histogram.count, total, bits, histogram.cdf.get());
  histogram.bits = bits;
}

nearest_level find_nearest_level(std::span<const int32_t> table, int32_t target, int start) {
  const int count = table.size();
  const auto distance = [&](int i) { return std::abs(int64_t(table[i]) - target); };
  int nearest = std::min(start, count - 1);
  // The table rises, so nothing behind the first entry that reaches the target can be nearer. In
  // 0, 10, 20, 30 a target of 14 stops at 20 and gives index 1, next 3. On a tie the earlier entry
  // stays.
  for (int i = start; i < count; i++) {
    if (distance(i) < distance(nearest)) nearest = i;
    if (table[i] >= target) return {nearest, i + 1};
  }
  return {nearest, count};
}

void qz_lx_histogram_match(std::span<const int32_t> a, std::span<const int32_t> b, int32_t* map) {
  int found = 0;
  for (const int32_t value : a) {
    // As `a` rises, the search can resume at the last match, but not behind it, since the next
    // value may have the same nearest entry. `b` must not be empty. A value above all of `b` skips
    // the search, which would stay at the first of several equal entries at the end.
    found = value > b.back() ? int(b.size()) - 1 : find_nearest_level(b, value, found).index;
    *map++ = found;
  }
}
