// The host's calls behind the owners of the unit's memory.
#include "isp/unit_memory.h"

#include <cstring>

// Maps memory for the unit and allocates its buffers and frames. An earlier mapping is dropped
// first, and the new one is recorded only on success, so a nonzero address means that unmap() has
// the host and size it needs.
int unit_mapping::map(const qz_lx_acc_api& acc, void* memory, size_t size) {
  unmap();
  uint32_t address = 0;
  if (const int failure = acc.map(acc.isp, memory, size, &address)) return failure;
  host = &acc;
  device_address = address;
  mapped_size = size;
  return 0;
}

int unit_mapping::unmap() {
  // Cleared before the host is called, so a repeated unmap does nothing and returns 0.
  const uint32_t address = std::exchange(device_address, 0);
  return address == 0 ? 0 : host->unmap(host->isp, address, mapped_size);
}

bool unit_buffer::allocate(const qz_lx_context& ctx, size_t size) {
  void* made;
  qz_lx_alloc_buffer(&ctx, &made, size);
  bytes = {made, {&ctx, size}};
  if (made) std::memset(made, 0, size);
  return made;
}

bool unit_frame::allocate(const qz_lx_context* ctx, ruk_size size, int stride) {
  qz_frame_ext* record;
  const std::optional made = qz_alloc_frame_ext(ctx, stride != 0 ? stride : size.width, size.height,
                                                qz_frame_format_nv12, &record);
  if (!made) return false;
  buffer = {record, {ctx}};
  frame = *made;
  // A given stride was allocated as the width, so the true width is put back.
  frame.width = size.width;
  if (stride != 0) frame.stride = stride;
  return true;
}
