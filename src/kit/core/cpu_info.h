// What a caller may ask of the processor: single features, or a record of all. The kit itself goes
// by core/cpu.h.
#pragma once

#include <cstdint>

#include "platform/platform.h"

struct ruk_cpu_info {
  uint32_t family, stepping, model, type;
  uint32_t featureEdx;                            // of identification leaf 1
  uint32_t cacheDescriptorsA, cacheDescriptorsD;  // eax and edx of leaf 2
  int32_t hasMmx;
  int32_t reserved;  // never written
  int32_t hasSse, hasSse2, hasHtt, hasSse3, hasEm64t, hasSsse3;
  int32_t coresPerPackage;  // by identification leaf 4; 1 where that is empty
  int32_t hasSse41, hasSse42;
  uint32_t extFamily, extModel;
  int32_t hasMovbe;
  int32_t hasAvx;  // whether or not the operating system keeps the wide registers
  int32_t hasOsxsave;
};
void ruk_get_cpu_info(ruk_cpu_info* info, const platform::cpu& cpu = platform::processor);

// These return 1 or 0.
int ruk_cpu_has_tsc();
int ruk_cpu_has_mmx();
int ruk_cpu_has_sse();
int ruk_cpu_has_sse2();
int ruk_cpu_has_htt();  // 1 only where there is more than one logical processor
int ruk_cpu_has_sse3();
int ruk_cpu_has_em64t();
int ruk_cpu_has_ssse3();
int ruk_cpu_has_sse41();
int ruk_cpu_has_sse42();
int ruk_cpu_has_movbe();
int ruk_cpu_has_daz();  // whether it can take denormals for zeros

int ruk_cpu_cores_per_package();
uint64_t ruk_read_tsc();

// As ruk_detect_cpu_features, but also clears the upper halves of the 256-bit registers where there
// are any.
int ruk_detect_cpu_features_zero_upper(uint64_t* mask);
