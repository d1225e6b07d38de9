// Levels, cache sizes, streaming and descriptions, on processors made up for the purpose.
#include <map>
#include <utility>

#include "kit/core/streaming.h"
#include "kit_test.h"

namespace {

using platform::cpu_registers;

// A processor that answers what a test wrote down.
std::map<std::pair<uint32_t, uint32_t>, cpu_registers> leaves;
uint64_t state;

cpu_registers identify(uint32_t leaf, uint32_t subleaf) {
  const auto found = leaves.find({leaf, subleaf});
  return found == leaves.end() ? cpu_registers{} : found->second;
}
const platform::cpu fake = {identify, [] { return state; }};

cpu_registers maker(uint32_t highest_leaf) {
  cpu_registers leaf = {highest_leaf, 0, 0, 0};
  std::memcpy(&leaf.ebx, "Genu", 4);
  std::memcpy(&leaf.edx, "ineT", 4);
  std::memcpy(&leaf.ecx, "arvo", 4);
  return leaf;
}

TEST(kit_cpu, classifies_by_features) {
  constexpr uint32_t sse3 = 1, ssse3 = 1 << 9, fma = 1 << 12, sse41 = 1 << 19, movbe = 1 << 22,
                     osxsave = 1 << 27, avx = 1 << 28;
  constexpr uint32_t bmi1 = 1 << 3, avx2 = 1 << 5, bmi2 = 1 << 8;
  const uint32_t below_avx = sse3 | ssse3 | sse41 | movbe;
  const struct {
    const char* name;
    uint32_t highest_leaf, leaf1_ecx, leaf7_ebx;
    uint64_t state;
    ruk_cpu_column cpu;
  } processors[] = {
      {"nothing", 7, 0, 0, 0, ruk_cpu_sse2},
      {"SSE3", 7, sse3, 0, 0, ruk_cpu_sse3},
      {"MOVBE without SSSE3", 7, sse3 | movbe, 0, 0, ruk_cpu_sse3},
      {"SSSE3", 7, sse3 | ssse3, 0, 0, ruk_cpu_ssse3},
      {"SSSE3 and MOVBE", 7, sse3 | ssse3 | movbe, 0, 0, ruk_cpu_ssse3_movbe},
      {"SSE4.1 alone", 7, sse41, 0, 0, ruk_cpu_sse41},
      {"AVX that the system does not keep", 7, below_avx | avx | osxsave, 0, 2, ruk_cpu_sse41},
      {"AVX without OSXSAVE", 7, below_avx | avx, 0, 6, ruk_cpu_sse41},
      {"AVX", 7, below_avx | avx | osxsave, 0, 7, ruk_cpu_avx},
      {"AVX2 without BMI2", 7, below_avx | avx | osxsave | fma, avx2 | bmi1, 7, ruk_cpu_avx},
      {"AVX2", 7, below_avx | avx | osxsave | fma, avx2 | bmi1 | bmi2, 7, ruk_cpu_avx2},
      {"a leaf 7 that is out of range", 6, below_avx | avx | osxsave | fma, avx2 | bmi1 | bmi2, 7,
       ruk_cpu_avx},
  };
  for (const auto& processor : processors) {
    leaves = {{{0, 0}, {processor.highest_leaf, 0, 0, 0}},
              {{1, 0}, {0, 0, processor.leaf1_ecx, 0}},
              {{7, 0}, {0, processor.leaf7_ebx, 0, 0}}};
    state = processor.state;
    EXPECT_EQ(ruk_classify(ruk_features_of(fake)).cpu, processor.cpu) << processor.name;
  }
}

TEST(kit_cpu, identifies_this_processor) {
  uint64_t features = 0;
  EXPECT_EQ(ruk_get_cpu_features(nullptr, nullptr), rukStsNullPtrErr);
  EXPECT_EQ(ruk_get_cpu_features(&features, nullptr), rukStsNoErr);
  EXPECT_TRUE(features & ruk_feature_sse2);

  std::memcpy(&features, "getinfoa", sizeof features);
  cpu_registers registers = {0, 0, 0, 0};
  EXPECT_EQ(ruk_get_cpu_features(&features, &registers), rukStsNoErr);
  EXPECT_EQ(registers.ebx, platform::processor.identify(0, 0).ebx);

  uint64_t detected = 0;
  EXPECT_EQ(ruk_detect_cpu_features(&detected), 1);
  EXPECT_EQ(detected, ruk_features_of(platform::processor));

  EXPECT_EQ(ruk_set_enabled_cpu_features(0x123456789), rukStsNoErr);
  EXPECT_EQ(ruk_enabled_features, 0x123456789u);
  const ruk_status status = ruk_init_cpu_dispatch();
  EXPECT_TRUE(status == rukStsNoErr || status == rukStsNonTarvoCpu);
  EXPECT_EQ(ruk_dispatch_index, ruk_classify(features).cpu);
  EXPECT_EQ(ruk_enabled_features, ruk_classify(features).enabled_features);
  ruk_dispatch_index = ruk_cpu_sse2;

  const ruk_cache_sizes caches = ruk_cache_sizes_of(platform::processor);
  int32_t size = -1;
  EXPECT_EQ(ruk_get_max_cache_size(nullptr), rukStsNullPtrErr);
  EXPECT_EQ(ruk_get_max_cache_size(&size), caches.status);
  EXPECT_EQ(size, caches.largest);
}

TEST(kit_cpu, finds_its_caches) {
  constexpr uint32_t no_descriptors = 1u << 31;
  const auto caches = [](cpu_registers first, cpu_registers descriptors) {
    leaves = {{{0, 0}, first}, {{2, 0}, descriptors}};
    return ruk_cache_sizes_of(fake);
  };
  EXPECT_EQ(caches({7, 0, 0, 0}, {0x4401, 0, 0, 0}).status, rukStsNotSupportedCpu);
  EXPECT_EQ(caches(maker(1), {0x4401, 0, 0, 0}).status, rukStsNotSupportedCpu);
  EXPECT_EQ(caches(maker(2), {1, 0, 0, 0}).status, rukStsUnknownCacheSize);
  EXPECT_EQ(caches(maker(2), {0x4402, 0, 0, 0}).status, rukStsUnknownCacheSize);

  ruk_cache_sizes sizes = caches(maker(2), {0x4401, 0, 0, no_descriptors | 0x4D});
  EXPECT_EQ(sizes.largest, 1 << 20);
  EXPECT_EQ(sizes.probed, 1 << 20);
  sizes = caches(maker(2), {0x4401, 0x4D0000, 0, 0});
  EXPECT_EQ(sizes.largest, 16 << 20);
  sizes = caches(maker(2), {0x4101, 0, 0, 0});
  EXPECT_EQ(sizes.largest, 128 << 10);
  EXPECT_EQ(sizes.probed, 0);

  // From leaf 4 on the sizes are listed: data, a larger instruction cache, unified, the end.
  const auto listed = [](uint32_t type, uint32_t ways, uint32_t sets) {
    return cpu_registers{type | 3 << 26, (ways - 1) << 22 | 63, sets - 1, 0};
  };
  leaves = {{{0, 0}, maker(4)},
            {{4, 0}, listed(1, 8, 64)},
            {{4, 1}, listed(2, 16, 1 << 20)},
            {{4, 2}, listed(3, 16, 8192)},
            {{4, 4}, listed(3, 16, 1 << 20)}};
  sizes = ruk_cache_sizes_of(fake);
  EXPECT_EQ(sizes.status, rukStsNoErr);
  EXPECT_EQ(sizes.largest, 8 << 20);
  EXPECT_EQ(sizes.cores, 4);
}

TEST(kit_cpu, large_calls_write_past_the_caches) {
  constexpr ruk_cache_sizes unknown = {rukStsNotSupportedCpu, 0, 0, 1};
  const auto megabytes = [](int size) {
    return ruk_cache_sizes{rukStsNoErr, size << 20, size << 20, 4};
  };
  const struct {
    ruk_traffic traffic;
    ruk_cpu_column cpu;
    size_t moved, row;
    ruk_cache_sizes caches;
    bool streams;
  } calls[] = {
      {ruk_traffic_copy, ruk_cpu_sse2, 1 << 30, 1 << 29, megabytes(1), false},
      {ruk_traffic_copy, ruk_cpu_sse3, 2 << 20, 1 << 20, megabytes(8), true},  // one core's share
      {ruk_traffic_copy, ruk_cpu_ssse3, 8 << 20, 4 << 20, megabytes(8), false},
      {ruk_traffic_copy, ruk_cpu_sse41, 8 << 20, 4 << 20, megabytes(8), true},
      {ruk_traffic_copy, ruk_cpu_avx2, 1 << 30, 1 << 29, megabytes(1), false},
      {ruk_traffic_copy_image, ruk_cpu_sse3, 0x200002, 100, unknown, true},
      {ruk_traffic_copy_image, ruk_cpu_avx, 0x400000, 2048, megabytes(1), false},
      {ruk_traffic_copy_image, ruk_cpu_avx, 2 * 2048 * 1100, 2048, megabytes(4), true},
      {ruk_traffic_copy_image, ruk_cpu_avx, 2 * 2048 * 1100, 2048, megabytes(8), false},
      {ruk_traffic_copy_image, ruk_cpu_avx, 1 << 30, 1023, megabytes(4), false},
      {ruk_traffic_scale_to_8u, ruk_cpu_sse3, 3 * 699049, 100, unknown, false},
      {ruk_traffic_scale_to_8u, ruk_cpu_sse3, 3 * 699050, 100, unknown, true},
      {ruk_traffic_widen, ruk_cpu_avx2, 3 << 20, 2048, megabytes(3), true},
      {ruk_traffic_widen, ruk_cpu_avx2, 3 << 20, 2048, unknown, false},
      {ruk_traffic_pack_8u, ruk_cpu_avx2, 6 * 2048 * 512, 6144, megabytes(4), false},
      {ruk_traffic_pack_8u, ruk_cpu_avx2, 6 * 2048 * 513, 6144, megabytes(4), true},
      {ruk_traffic_fill_8u, ruk_cpu_avx2, 0x200000, 0x200000, megabytes(1), false},
      {ruk_traffic_fill_8u, ruk_cpu_avx2, 0x200001, 0x200001, megabytes(2), true},
      {ruk_traffic_fill_image, ruk_cpu_avx, 0x80000, 1024, {rukStsNoErr, 1024, 1024, 1}, false},
      {ruk_traffic_fill_image, ruk_cpu_avx, 1 << 20, 1024, megabytes(1), true},
  };
  for (const auto& call : calls) {
    EXPECT_EQ(ruk_streams(call.traffic, call.cpu, call.moved, call.row, call.caches), call.streams)
        << "traffic " << call.traffic << ", level " << ruk_cpu_names[call.cpu] << ", "
        << call.moved;
  }
}

TEST(kit_cpu, describes_a_processor) {
  constexpr uint32_t htt = 1 << 28, em64t = 1 << 29, osxsave = 1 << 27, avx = 1 << 28;
  leaves = {{{0, 0}, {4, 0, 0, 0}},
            {{1, 0}, {0x0AB91CD5, 2 << 16, osxsave | avx, htt}},
            {{2, 0}, {1, 2, 3, 4}},
            {{4, 0}, {7 << 26, 0, 0, 0}},
            {{0x80000000, 0}, {0x80000001, 0, 0, 0}},
            {{0x80000001, 0}, {0, 0, 0, em64t}}};
  state = 0;
  ruk_cpu_info info = {};
  info.reserved = 9;
  ruk_get_cpu_info(&info, fake);
  EXPECT_EQ(info.family, 0xCu);
  EXPECT_EQ(info.stepping, 5u);
  EXPECT_EQ(info.model, 0xDu);
  EXPECT_EQ(info.type, 1u);
  EXPECT_EQ(info.extFamily, 0xABu);
  EXPECT_EQ(info.extModel, 9u);
  EXPECT_EQ(info.cacheDescriptorsA, 1u);
  EXPECT_EQ(info.cacheDescriptorsD, 4u);
  EXPECT_EQ(info.coresPerPackage, 8);
  EXPECT_EQ(info.reserved, 9);
  EXPECT_TRUE(info.hasHtt && info.hasEm64t && info.hasAvx && info.hasOsxsave);
  EXPECT_FALSE(info.hasMmx || info.hasSse3);

  leaves[{0, 0}].eax = 3;
  leaves[{1, 0}].ebx = 1 << 16;
  leaves[{0x80000000, 0}].eax = 0x80000000;
  ruk_get_cpu_info(&info, fake);
  EXPECT_EQ(info.coresPerPackage, 1);
  EXPECT_FALSE(info.hasHtt || info.hasEm64t);
}

TEST(kit_cpu, tells_single_features) {
  uint64_t features = 0;
  EXPECT_EQ(ruk_detect_cpu_features_zero_upper(&features), 1);
  const struct {
    int found;
    ruk_cpu_feature feature;
  } queries[] = {
      {ruk_cpu_has_mmx(), ruk_feature_mmx},     {ruk_cpu_has_sse(), ruk_feature_sse},
      {ruk_cpu_has_sse2(), ruk_feature_sse2},   {ruk_cpu_has_sse3(), ruk_feature_sse3},
      {ruk_cpu_has_ssse3(), ruk_feature_ssse3}, {ruk_cpu_has_sse41(), ruk_feature_sse41},
      {ruk_cpu_has_sse42(), ruk_feature_sse42}, {ruk_cpu_has_movbe(), ruk_feature_movbe},
  };
  for (const auto& query : queries) EXPECT_EQ(query.found, (features & query.feature) != 0);
  // Every processor that runs this has these.
  EXPECT_TRUE(ruk_cpu_has_tsc() && ruk_cpu_has_em64t() && ruk_cpu_has_daz());
  EXPECT_GT(ruk_read_tsc(), 0u);
}

}  // namespace
