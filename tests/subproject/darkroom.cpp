// The README's example of the kit, in a program that has a round_up of its own.
#include <cstdio>

#include "kit/kit.h"

static size_t round_up(size_t size, size_t multiple) {
  return (size + multiple - 1) / multiple * multiple;
}

void multiply(const uint16_t* a, const uint16_t* b, uint16_t* product, int width, int height) {
  const int step = int(round_up(width, 16) * sizeof(uint16_t));
  ruk_init_cpu_dispatch();  // once; until then every function runs at the lowest level
  // product = a * b / 2^15, rounded half to even and saturated; steps are in bytes
  ruk_status status = ruk_mul_16u_c1_sfs(a, step, b, step, product, step, {width, height}, 15);
  if (status < 0) puts(ruk_get_status_string(status));  // a positive status is only a warning
}
