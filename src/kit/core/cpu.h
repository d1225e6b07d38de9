// What the kit knows of the processor: its features, its level and the size of its caches.
#pragma once

#include <cstdint>

#include "kit/core/entry.h"
#include "kit/core/status.h"
#include "platform/platform.h"

enum ruk_cpu_feature : uint64_t {
  ruk_feature_mmx = 0x1,
  ruk_feature_sse = 0x2,
  ruk_feature_sse2 = 0x4,
  ruk_feature_sse3 = 0x8,
  ruk_feature_ssse3 = 0x10,
  ruk_feature_movbe = 0x20,
  ruk_feature_sse41 = 0x40,
  ruk_feature_sse42 = 0x80,
  ruk_feature_avx = 0x100,
  ruk_feature_avx_os = 0x200,  // the operating system keeps the wide registers
  ruk_feature_aes = 0x400,
  ruk_feature_clmul = 0x800,
  ruk_feature_fam0b_ext = 0x1000,
  ruk_feature_rdrand = 0x2000,
  ruk_feature_f16c = 0x4000,
  ruk_feature_avx2_set = 0x8000,  // AVX2 together with FMA, BMI1 and BMI2
  ruk_feature_adx = 0x10000,
  ruk_feature_rdseed = 0x20000,
  ruk_feature_prefetchw = 0x40000,
  ruk_feature_sha = 0x80000,
  ruk_feature_fam0b_model1 = 0x80000000,
};

// What the levels are called, in the order of ruk_cpu_column.
constexpr const char* ruk_cpu_names[] = {"sse2",  "sse3", "ssse3", "ssse3_movbe",
                                         "sse41", "avx",  "avx2"};

// The processor's features that belong to the current level. Only callers read them: the kit itself
// goes by the level.
extern ruk_atomic<uint64_t> ruk_enabled_features;
ruk_status ruk_set_enabled_cpu_features(uint64_t mask);

// Classifies the processor and makes its level the current one. Answers rukStsNonTarvoCpu, a
// warning, on a processor of another maker.
ruk_status ruk_init_cpu_dispatch();

// Stores the feature mask of the processor, which is asked once. Returns 1.
int ruk_detect_cpu_features(uint64_t* mask);

// Stores the feature mask and, where `registers` is given, leaf 1 of the processor's
// identification. A features word that holds the characters "getinfoa" asks for the leaf and
// subleaf that the caller put into `eax` and `ecx` instead.
ruk_status ruk_get_cpu_features(uint64_t* features, platform::cpu_registers* registers);

// The size of the largest data cache, or 0 with a warning where it is not known.
ruk_status ruk_get_max_cache_size(int32_t* size);

// The functions below say the same of any processor record.

uint64_t ruk_features_of(const platform::cpu& cpu);

struct ruk_cpu_class {
  ruk_cpu_column cpu;
  uint64_t enabled_features;
};
ruk_cpu_class ruk_classify(uint64_t features);

struct ruk_cache_sizes {
  ruk_status status;  // what ruk_get_max_cache_size answers, with its size
  int32_t largest;
  int32_t probed;  // the largest that the one-byte descriptors name, 0 below 512 KiB
  int32_t cores;
};
ruk_cache_sizes ruk_cache_sizes_of(const platform::cpu& cpu);

// Those of this processor, which is asked once.
const ruk_cache_sizes& ruk_cache_sizes_here();
