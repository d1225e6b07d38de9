// The rules of streaming, for each traffic and level. They are there for speed, and may change.
#include "kit/core/streaming.h"

#include <algorithm>
#include <array>

namespace {

constexpr size_t kib = 1 << 10;
constexpr size_t mib = 1 << 20;

// Which cache size a call is compared with.
enum class cache : uint8_t { none, probed, probed_per_core, largest };

// A call writes past the caches when all that a rule names is true of it. A cache of unknown size
// is neither filled nor exceeded.
struct streaming_rule {
  size_t more_than = 0;       // bytes read and written
  uint32_t least_row = 0;     // bytes
  cache fills = cache::none;  // a rule names one of these two at most
  cache exceeds = cache::none;
};

constexpr streaming_rule never = {.more_than = SIZE_MAX};

// A row holds from its level on, up to the next row of its traffic. Below the first, no call
// streams.
constexpr struct {
  ruk_traffic traffic;
  ruk_cpu_column from;
  streaming_rule rule;
} streaming_rows[] = {
    {ruk_traffic_copy, ruk_cpu_sse3, {.more_than = mib - 1, .fills = cache::probed_per_core}},
    {ruk_traffic_copy, ruk_cpu_ssse3, {.more_than = 256 * kib, .exceeds = cache::probed}},
    {ruk_traffic_copy, ruk_cpu_sse41, {.more_than = 2 * mib - 1, .fills = cache::probed}},
    {ruk_traffic_copy, ruk_cpu_avx, never},
    {ruk_traffic_copy_image, ruk_cpu_sse3, {.more_than = 2 * mib}},
    {ruk_traffic_copy_image, ruk_cpu_ssse3, {.more_than = 256 * kib, .exceeds = cache::probed}},
    {ruk_traffic_copy_image, ruk_cpu_sse41, {.more_than = 2 * mib - 1, .fills = cache::probed}},
    {ruk_traffic_copy_image,
     ruk_cpu_avx,
     {.more_than = 4 * mib, .least_row = kib, .exceeds = cache::largest}},
    {ruk_traffic_copy_image_32f, ruk_cpu_sse3, {.more_than = 2 * mib}},
    {ruk_traffic_copy_image_32f, ruk_cpu_ssse3, {.more_than = 2 * mib - 1, .fills = cache::probed}},
    {ruk_traffic_scale_to_8u, ruk_cpu_sse3, {.more_than = 2 * mib - 5}},
    {ruk_traffic_scale_to_8u, ruk_cpu_ssse3, {.more_than = 4 * mib - 4}},
    {ruk_traffic_widen, ruk_cpu_sse3, {.more_than = 512 * kib, .fills = cache::largest}},
    {ruk_traffic_pack_8u, ruk_cpu_sse3, {.more_than = 2 * mib}},
    {ruk_traffic_pack_8u, ruk_cpu_ssse3, {.least_row = 3 * 512, .exceeds = cache::largest}},
    {ruk_traffic_pack_8u, ruk_cpu_avx2, {.more_than = 6 * mib, .fills = cache::largest}},
    {ruk_traffic_pack_16s, ruk_cpu_sse3, {.more_than = 512 * kib, .fills = cache::largest}},
    {ruk_traffic_pack_16s, ruk_cpu_ssse3, {.least_row = 6 * 512, .exceeds = cache::largest}},
    {ruk_traffic_pack_16s, ruk_cpu_avx2, {.more_than = 6 * mib, .fills = cache::largest}},
    {ruk_traffic_fill_8u, ruk_cpu_sse3, {.more_than = 512 * kib, .fills = cache::probed}},
    {ruk_traffic_fill_8u, ruk_cpu_avx, {.more_than = 2 * mib, .exceeds = cache::largest}},
    {ruk_traffic_fill_32, ruk_cpu_sse3, {.more_than = mib, .exceeds = cache::probed}},
    {ruk_traffic_fill_32, ruk_cpu_avx, {.more_than = 2 * mib, .exceeds = cache::largest}},
    {ruk_traffic_fill_64f, ruk_cpu_sse3, {.more_than = mib, .exceeds = cache::probed}},
    {ruk_traffic_fill_64f, ruk_cpu_avx2, {.more_than = 2 * mib, .exceeds = cache::largest}},
    {ruk_traffic_fill_image, ruk_cpu_sse3, {.more_than = 512 * kib, .fills = cache::largest}},
    {ruk_traffic_fill_image, ruk_cpu_avx2, {.more_than = 6 * mib, .fills = cache::largest}},
};

// The same for each traffic and level.
constexpr auto streaming_rules = [] {
  std::array<std::array<streaming_rule, ruk_cpu_avx2 + 1>, ruk_traffic_kinds> rules;
  for (auto& of_traffic : rules) of_traffic.fill(never);
  for (const auto& [traffic, from, rule] : streaming_rows) {
    std::fill(rules[traffic].begin() + from, rules[traffic].end(), rule);
  }
  return rules;
}();

// In bytes, or 0 where it is not known.
size_t size_of(cache which, const ruk_cache_sizes& caches) {
  if (which == cache::largest) return caches.largest;
  return which == cache::probed ? caches.probed : caches.probed / caches.cores;
}

}  // namespace

bool ruk_streams(ruk_traffic traffic, ruk_cpu_column cpu, size_t moved, size_t row,
                 const ruk_cache_sizes& caches) {
  const streaming_rule& rule = streaming_rules[traffic][cpu];
  if (moved <= rule.more_than || row < rule.least_row) return false;
  if (rule.fills != cache::none) {
    const size_t size = size_of(rule.fills, caches);
    return size > 0 && moved >= size;
  }
  if (rule.exceeds != cache::none) {
    const size_t size = size_of(rule.exceeds, caches);
    return size > 0 && moved > size;
  }
  return true;
}
