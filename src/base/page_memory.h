// Memory that starts on a page boundary, with at least a page of headroom in front: what the image
// processing unit wants of planes and buffers. Failures are null pointers.
#pragma once

#include <cstddef>

#include "base/context.h"

// A plane of elements of 1, 2, 4 or 8 bytes. `step` takes the bytes from a row to the next,
// 0 on failure.
void qz_lx_alloc_plane(void** data, int width, int height, int element_size, int* step);
void qz_lx_free_plane(void* data);

// A buffer for the image processing unit: from the host, if that offers both a unit and its memory,
// otherwise from the heap. To be freed with the context and size it was made with.
void qz_lx_alloc_buffer(const qz_lx_context* ctx, void** out, size_t size);
void qz_lx_free_buffer(const qz_lx_context* ctx, void* buffer, size_t size);
