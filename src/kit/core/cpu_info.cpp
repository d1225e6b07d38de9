// Describes the processor to a caller.
#include "kit/core/cpu_info.h"

#include "kit/core/cpu.h"

namespace {

// The shift binds tighter than the mask, so this is (word >> index) & 1 and gives exactly 0 or 1.
constexpr int32_t bit(uint32_t word, int index) { return word >> index & 1; }

// Takes the default argument, the processor at hand. The record starts out zeroed because
// ruk_get_cpu_info leaves `reserved` alone.
ruk_cpu_info info_here() {
  ruk_cpu_info info = {};
  ruk_get_cpu_info(&info);
  return info;
}

}  // namespace

void ruk_get_cpu_info(ruk_cpu_info* info, const platform::cpu& cpu) {
  const platform::cpu_registers one = cpu.identify(1, 0);
  const platform::cpu_registers two = cpu.identify(2, 0);
  constexpr uint32_t extended_leaves = 0x80000000;
  // Leaf 0x80000000 answers in eax with the highest extended leaf. Only where that is greater does
  // leaf 0x80000001 exist, which hasEm64t reads below.
  const bool has_extended_features = cpu.identify(extended_leaves, 0).eax > extended_leaves;
  const uint64_t features = ruk_features_of(cpu);
  const auto has = [=](ruk_cpu_feature feature) { return (features & feature) != 0; };

  // The fields stay raw: the extended family and model are stored apart and not added in. An eax
  // of 0x906EA gives family 6, model 0xE, stepping 0xA and extModel 9.
  info->family = one.eax >> 8 & 0xF;
  info->stepping = one.eax & 0xF;
  info->model = one.eax >> 4 & 0xF;
  info->type = one.eax >> 12 & 3;
  info->featureEdx = one.edx;
  info->cacheDescriptorsA = two.eax;
  info->cacheDescriptorsD = two.edx;
  info->hasMmx = has(ruk_feature_mmx);
  info->hasSse = has(ruk_feature_sse);
  info->hasSse2 = has(ruk_feature_sse2);
  // The flag alone only says that the count in bits 16 to 23 of ebx is valid, so the count must
  // also exceed one.
  info->hasHtt = bit(one.edx, 28) && (one.ebx >> 16 & 0xFF) > 1;
  info->hasSse3 = has(ruk_feature_sse3);
  info->hasEm64t = has_extended_features && bit(cpu.identify(extended_leaves + 1, 0).edx, 29);
  info->hasSsse3 = has(ruk_feature_ssse3);
  info->coresPerPackage = ruk_cache_sizes_of(cpu).cores;
  info->hasSse41 = has(ruk_feature_sse41);
  info->hasSse42 = has(ruk_feature_sse42);
  info->extFamily = one.eax >> 20 & 0xFF;
  info->extModel = one.eax >> 16 & 0xF;
  info->hasMovbe = has(ruk_feature_movbe);
  info->hasAvx = has(ruk_feature_avx);
  info->hasOsxsave = bit(one.ecx, 27);
}

int ruk_cpu_has_tsc() { return bit(info_here().featureEdx, 4); }
int ruk_cpu_has_mmx() { return info_here().hasMmx; }
int ruk_cpu_has_sse() { return info_here().hasSse; }
int ruk_cpu_has_sse2() { return info_here().hasSse2; }
int ruk_cpu_has_htt() { return info_here().hasHtt; }
int ruk_cpu_has_sse3() { return info_here().hasSse3; }
int ruk_cpu_has_em64t() { return info_here().hasEm64t; }
int ruk_cpu_has_ssse3() { return info_here().hasSsse3; }
int ruk_cpu_has_sse41() { return info_here().hasSse41; }
int ruk_cpu_has_sse42() { return info_here().hasSse42; }
int ruk_cpu_has_movbe() { return info_here().hasMovbe; }
// This bit comes from the mask of permitted control bits, not from the identification leaves, so
// it needs no record.
int ruk_cpu_has_daz() { return bit(platform::control_mask(), 6); }

int ruk_cpu_cores_per_package() { return info_here().coresPerPackage; }
uint64_t ruk_read_tsc() { return platform::time_stamp(); }

int ruk_detect_cpu_features_zero_upper(uint64_t* mask) {
  ruk_detect_cpu_features(mask);
  // Instructions on the wide registers fault unless the operating system has enabled them, so the
  // test is for avx_os and not for avx alone.
  if (*mask & ruk_feature_avx_os) platform::clear_upper_halves();
  return 1;
}
