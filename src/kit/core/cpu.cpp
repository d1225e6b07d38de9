// Reads the processor's identification, and decides the level from it.
#include "kit/core/cpu.h"

#include <algorithm>
#include <cstring>
#include <string_view>

// Asks the processor what it can do and keeps the answer in two shared atomics: the level for
// dispatch and the features in use. They start at the SSE2 baseline, which holds until
// ruk_init_cpu_dispatch runs ruk_features_of and then ruk_classify on the result. Apart from
// these, the detected features and the cache sizes are worked out once, on first use, and kept in
// function statics. The functions that take a platform::cpu work only from what that object
// answers, so they can describe a processor other than the one running.
ruk_atomic<int32_t> ruk_dispatch_index = ruk_cpu_sse2;
ruk_atomic<uint64_t> ruk_enabled_features = ruk_feature_mmx | ruk_feature_sse | ruk_feature_sse2;

namespace {

using platform::cpu_registers;

constexpr uint32_t extended_leaves = 0x80000000;

constexpr bool bit(uint64_t word, int index) { return word >> index & 1; }

bool is_makers_own(const platform::cpu& cpu) {
  const cpu_registers leaf = cpu.identify(0, 0);
  // The twelve characters of the name lie in ebx, edx, ecx, in this order. The comparison leaves
  // out the literal's terminator.
  const uint32_t words[] = {leaf.ebx, leaf.edx, leaf.ecx};
  return std::memcmp(words, "GenuineTarvo", sizeof words) == 0;
}

// The one-byte descriptors of identification leaf 2, by the size of the cache that they stand for.
constexpr struct {
  int32_t size;
  std::string_view descriptors;
} described_caches[] = {
    {24 << 20, "\xEC"},
    {18 << 20, "\xEB"},
    {16 << 20, "\x4D"},
    {12 << 20, "\xEA\x4C"},
    {8 << 20, "\xE4\xDE\x4B\x47"},
    {6 << 20, "\x4E\x4A"},
    {4 << 20, "\xE3\xDD\xD8\x49\x29\x46"},
    {3 << 20, "\x48"},
    {2 << 20, "\xE2\xDC\xD7\xD2\x25\x7D\x85\x45"},
    {1 << 20, "\xD6\xD1\x23\x87\x7C\x78\x84\x44"},
    {512 << 10, "\xD0\x22\x7B\x80\x86\x3E\x7F\x83\x43"},
    {384 << 10, "\x3D"},
    {256 << 10, "\x21\x7A\x82\x3C\x3F\x42"},
    {192 << 10, "\x3A"},
    {128 << 10, "\x79\x39\x3B\x41"},
};

// The largest cache that leaf 2 describes, in bytes, or 0.
int32_t described_cache(const platform::cpu& cpu) {
  const cpu_registers leaf = cpu.identify(2, 0);
  // The low byte of eax counts how often the leaf must be asked; only a single answer is read.
  if ((leaf.eax & 0xFF) != 1) return 0;
  // Bytes left at 0 match nothing, since a view made from a literal ends before its terminator.
  char descriptors[16] = {};
  // The count in the low byte of eax is masked off, or its 1 would be looked up as a descriptor.
  const uint32_t words[] = {leaf.eax & ~0xFFu, leaf.ebx, leaf.ecx, leaf.edx};
  for (int i = 0; i < 4; i++) {
    // A set top bit marks a register without valid descriptors.
    const bool holds_descriptors = !bit(words[i], 31);
    if (holds_descriptors) std::memcpy(descriptors + 4 * i, &words[i], 4);
  }
  for (const auto& cache : described_caches) {
    for (char descriptor : descriptors) {
      if (cache.descriptors.find(descriptor) != std::string_view::npos) return cache.size;
    }
  }
  return 0;
}

// The largest data or unified cache that leaf 4 lists, in bytes, or 0.
int32_t listed_cache(const platform::cpu& cpu) {
  int32_t largest = 0;
  // Each index describes one cache, and type 0 ends the list. The bound of 32 ends the loop even
  // if no such entry comes.
  for (uint32_t index = 0; index < 32; index++) {
    const cpu_registers leaf = cpu.identify(4, index);
    const uint32_t type = leaf.eax & 31;
    if (type == 0) break;
    constexpr uint32_t instruction_cache = 2;
    if (type == instruction_cache) continue;
    // The fields hold one less than the real number. Stored values of 15 ways, 0 partitions, 63
    // for the line and 8191 sets mean 16 * 1 * 64 * 8192 bytes, or 8 MB.
    const uint32_t ways = (leaf.ebx >> 22) + 1;
    const uint32_t partitions = (leaf.ebx >> 12 & 0x3FF) + 1;
    const uint32_t line = (leaf.ebx & 0xFFF) + 1;
    const uint32_t sets = leaf.ecx + 1;
    largest = std::max(largest, int32_t(ways * partitions * line * sets));
  }
  return largest;
}

}  // namespace

uint64_t ruk_features_of(const platform::cpu& cpu) {
  const uint32_t highest_leaf = cpu.identify(0, 0).eax;
  const uint32_t highest_extended_leaf = cpu.identify(extended_leaves, 0).eax;
  const cpu_registers one = cpu.identify(1, 0);
  // A leaf above the highest one may answer with unrelated data, so it is not asked; zeroed
  // registers make its features count as absent.
  const cpu_registers seven = highest_leaf >= 7 ? cpu.identify(7, 0) : cpu_registers{};
  const bool has_extended_features = highest_extended_leaf > extended_leaves;
  const cpu_registers extended =
      has_extended_features ? cpu.identify(extended_leaves + 1, 0) : cpu_registers{};
  const bool is_family_0b = (one.eax >> 8 & 0xF) == 0xB;
  // Bit 27 must be tested before the extended state is read, because the system has to enable that
  // first. The mask 6 then demands that it saves both the 128-bit registers and their upper
  // halves.
  const bool os_keeps_wide_registers =
      bit(one.ecx, 27) && bit(one.ecx, 28) && (cpu.extended_state() & 6) == 6;
  // Four instruction sets count as one feature: FMA, AVX2, BMI1 and BMI2. If one is lacking, the
  // whole set is.
  const bool avx2_set =
      bit(one.ecx, 12) && bit(seven.ebx, 5) && bit(seven.ebx, 3) && bit(seven.ebx, 8);

  // ruk_feature_avx tells only what the processor has; ruk_feature_avx_os also needs the system.
  // Leaf 0x20000001 is asked only in family 0xB, as the && stops before the call elsewhere.
  const struct {
    ruk_cpu_feature feature;
    bool found;
  } tests[] = {
      {ruk_feature_mmx, bit(one.edx, 23)},
      {ruk_feature_sse, bit(one.edx, 25)},
      {ruk_feature_sse2, bit(one.edx, 26)},
      {ruk_feature_sse3, bit(one.ecx, 0)},
      {ruk_feature_ssse3, bit(one.ecx, 9)},
      {ruk_feature_movbe, bit(one.ecx, 22)},
      {ruk_feature_sse41, bit(one.ecx, 19)},
      {ruk_feature_sse42, bit(one.ecx, 20)},
      {ruk_feature_avx, bit(one.ecx, 28)},
      {ruk_feature_avx_os, os_keeps_wide_registers},
      {ruk_feature_aes, bit(one.ecx, 25)},
      {ruk_feature_clmul, bit(one.ecx, 1)},
      {ruk_feature_fam0b_ext, is_family_0b && bit(cpu.identify(0x20000001, 0).edx, 1)},
      {ruk_feature_rdrand, bit(one.ecx, 30)},
      {ruk_feature_f16c, bit(one.ecx, 29)},
      {ruk_feature_avx2_set, avx2_set},
      {ruk_feature_adx, bit(seven.ebx, 19)},
      {ruk_feature_rdseed, bit(seven.ebx, 18)},
      {ruk_feature_prefetchw, bit(extended.ecx, 8)},
      {ruk_feature_sha, bit(seven.ebx, 29)},
      {ruk_feature_fam0b_model1, (one.eax >> 4 & 0xFF) == 0xB1},
  };
  uint64_t features = 0;
  for (const auto& test : tests) {
    if (test.found) features |= test.feature;
  }
  return features;
}

// The masks must stay: callers read them.
ruk_cpu_class ruk_classify(uint64_t features) {
  // All wanted bits must be present, not just one of them. The tests below run from the highest
  // level down and the first match wins, so AVX without support from the system falls through to
  // the SSE levels. The mask beside each level drops features that do not belong to it, even if
  // the processor has them.
  const auto has = [=](uint64_t wanted) { return (features & wanted) == wanted; };
  if (has(ruk_feature_avx | ruk_feature_avx_os)) {
    if (has(ruk_feature_avx2_set)) return {ruk_cpu_avx2, features & 0xFEFFF};
    return {ruk_cpu_avx, features & 0x86FDF};
  }
  if (has(ruk_feature_sse41)) return {ruk_cpu_sse41, features & 0x80CDF};
  if (has(ruk_feature_ssse3 | ruk_feature_movbe)) return {ruk_cpu_ssse3_movbe, features & 0x3F};
  if (has(ruk_feature_ssse3)) return {ruk_cpu_ssse3, features & 0x1F};
  if (has(ruk_feature_sse3)) return {ruk_cpu_sse3, features & 0xF};
  return {ruk_cpu_sse2, features & 0x7};
}

// Both atomics are set even when the maker is another one; the status then only reports that. A
// later call replaces a mask given to ruk_set_enabled_cpu_features.
ruk_status ruk_init_cpu_dispatch() {
  const ruk_cpu_class here = ruk_classify(ruk_features_of(platform::processor));
  ruk_dispatch_index = here.cpu;
  ruk_enabled_features = here.enabled_features;
  return is_makers_own(platform::processor) ? rukStsNoErr : rukStsNonTarvoCpu;
}

// Replaces only the features; ruk_dispatch_index keeps its level.
ruk_status ruk_set_enabled_cpu_features(uint64_t mask) {
  ruk_enabled_features = mask;
  return rukStsNoErr;
}

// Gives all that was detected, before ruk_classify cuts it down, and regardless of the enabled
// mask. `mask` must not be null.
int ruk_detect_cpu_features(uint64_t* mask) {
  static const uint64_t features = ruk_features_of(platform::processor);
  *mask = features;
  return 1;
}

ruk_status ruk_get_cpu_features(uint64_t* features, cpu_registers* registers) {
  if (!features) return rukStsNullPtrErr;
  // `features` is also an input: the eight characters here ask for the leaf named in `registers`.
  // They must be compared before the next call overwrites them. With other contents, leaf 1 is
  // returned.
  const bool chosen_leaf = std::memcmp(features, "getinfoa", sizeof *features) == 0;
  ruk_detect_cpu_features(features);
  if (registers) {
    *registers = chosen_leaf ? platform::processor.identify(registers->eax, registers->ecx)
                             : platform::processor.identify(1, 0);
  }
  return rukStsNoErr;
}

ruk_cache_sizes ruk_cache_sizes_of(const platform::cpu& cpu) {
  const uint32_t highest_leaf = cpu.identify(0, 0).eax;
  const bool has_list = highest_leaf >= 4;
  // The top six bits of eax hold the number of cores less one, so 7 there gives 8.
  const int32_t cores = has_list ? int32_t(cpu.identify(4, 0).eax >> 26) + 1 : 1;
  if (!is_makers_own(cpu) || highest_leaf < 2) return {rukStsNotSupportedCpu, 0, 0, cores};
  const int32_t described = described_cache(cpu);
  constexpr int32_t smallest_probed = 512 << 10;
  // Where leaf 4 exists, its list alone decides the largest size, and leaf 2 does not step in if
  // the list yields 0.
  const int32_t largest = has_list ? listed_cache(cpu) : described;
  // A described cache of 256 KB is below the 512 KB limit, so the third value becomes 0, while
  // without leaf 4 the same 256 KB still count as the largest.
  return {largest > 0 ? rukStsNoErr : rukStsUnknownCacheSize, std::max(largest, 0),
          described >= smallest_probed ? described : 0, cores};
}

// The reference stays valid for the rest of the program, and later calls do not ask the processor
// again.
const ruk_cache_sizes& ruk_cache_sizes_here() {
  static const ruk_cache_sizes sizes = ruk_cache_sizes_of(platform::processor);
  return sizes;
}

// Except for a null pointer, `size` is written whatever the status; it is 0 when the size is
// unknown or the processor unsupported.
ruk_status ruk_get_max_cache_size(int32_t* size) {
  if (!size) return rukStsNullPtrErr;
  *size = ruk_cache_sizes_here().largest;
  return ruk_cache_sizes_here().status;
}
