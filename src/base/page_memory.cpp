// Page-aligned blocks, cut from larger ones of the kit's allocator.
#include "base/page_memory.h"

#include <cstdint>
#include <cstring>

#include "kit/core/alloc.h"
#include "platform/platform.h"

namespace {

// A block begins one page behind the first page boundary of its allocation. The start of the
// allocation is kept at that boundary.
void* block_in(void* allocation) {
  if (!allocation) return nullptr;
  const size_t page = platform::page_size();
  const size_t to_boundary = -reinterpret_cast<uintptr_t>(allocation) % page;
  char* const boundary = static_cast<char*>(allocation) + to_boundary;
  std::memcpy(boundary, &allocation, sizeof allocation);
  return boundary + page;
}

void* allocation_of(void* block) {
  void* allocation;
  std::memcpy(&allocation, static_cast<char*>(block) - platform::page_size(), sizeof allocation);
  return allocation;
}

// Blocks are freed as they were made, so the host's memory is used only with both its callbacks.
bool host_has_memory(const qz_lx_context* ctx) {
  return ctx && ctx->acc && ctx->mem && ctx->mem->alloc && ctx->mem->free;
}

}  // namespace

void qz_lx_alloc_plane(void** data, int width, int height, int element_size, int* step) {
  *data = nullptr;
  *step = 0;
  const bool known =
      element_size == 1 || element_size == 2 || element_size == 4 || element_size == 8;
  if (!known || width <= 0 || height <= 0) return;
  const int64_t row_size = int64_t(width) * element_size;
  const int64_t headroom = 2 * int64_t(platform::page_size());
  const int64_t rows = height + (headroom + row_size - 1) / row_size;
  if (row_size > INT32_MAX || rows > INT32_MAX) return;
  *data = block_in(ruk_malloc_8u_c1(int(row_size), int(rows), step));
  if (!*data) *step = 0;
}

void qz_lx_free_plane(void* data) {
  if (data) ruk_image_free(allocation_of(data));
}

void qz_lx_alloc_buffer(const qz_lx_context* ctx, void** out, size_t size) {
  if (host_has_memory(ctx)) {
    *out = ctx->mem->alloc(ctx->acc->isp, size);
  } else if (size > INT32_MAX) {
    *out = nullptr;
  } else {
    *out = block_in(ruk_aligned_malloc(int64_t(size) + 2 * int64_t(platform::page_size())));
  }
}

void qz_lx_free_buffer(const qz_lx_context* ctx, void* buffer, size_t size) {
  if (host_has_memory(ctx)) {
    ctx->mem->free(ctx->acc->isp, buffer, size, ctx->acc);
  } else if (buffer) {
    ruk_aligned_free(allocation_of(buffer));
  }
}
