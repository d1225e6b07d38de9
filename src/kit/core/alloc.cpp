// Aligned blocks, cut from larger ones of the heap, and the kit's vectors and images in them.
#include "kit/core/alloc.h"

#include <algorithm>

#include "kit/core/align.h"
#include "platform/platform.h"

// Blocks are freed through whatever hooks are set at that time, so a change of hooks must not come
// between the allocation and the release of a block.
ruk_memory_hooks ruk_memory = {platform::allocate, platform::deallocate};

namespace {

constexpr int64_t alignment = 64;

// The word below an aligned block holds the start of the heap's own block.
void*& heap_block_of(void* block) { return static_cast<void**>(block)[-1]; }

// The size is computed in 64 bits, so a huge `len` is refused by the limit of ruk_aligned_malloc
// instead of wrapping to a small size.
template <class T>
T* vector(int len) {
  return static_cast<T*>(ruk_aligned_malloc(len * int64_t(sizeof(T))));
}

template <class T>
T* image(int width, int height, int* step, int channels = 1) {
  if (!step) return nullptr;
  *step = 0;
  if (width <= 0 || height <= 0) return nullptr;
  const int64_t row = width * int64_t(sizeof(T)) * channels;
  const int64_t padded_row = round_up(row, alignment);
  // A row too wide for an int leaves the step at 0. If only the allocation below fails, the step
  // stays set beside the null result.
  if (padded_row > INT32_MAX) return nullptr;
  *step = int(padded_row);
  return static_cast<T*>(ruk_aligned_malloc(padded_row * height));
}

}  // namespace

void* ruk_aligned_malloc(int64_t size) {
  if (size <= 0 || size > INT32_MAX) return nullptr;
  const bool large = platform::gains_from_large_pages(size);
  const int64_t boundary = large ? platform::large_page : alignment;
  // What hardly reaches into another large page has small ones there.
  const int64_t in_large_pages = large ? round_up(size - boundary / 32, boundary) : 0;
  // With large pages of L bytes, 2L + L/16 grows to 3L, while 2L + L/64 keeps its size and asks
  // for 2L only. The block thus covers all the memory that is asked for.
  size = std::max(size, in_large_pages);
  // Aligning skips less than one boundary, and the extra word leaves room for the heap's pointer:
  // from 1008, with 8-byte pointers and a boundary of 64, the block starts at 1024 and the word at
  // 1016.
  void* const heap_block = ruk_memory.malloc(size + sizeof(void*) + boundary);
  if (!heap_block) return nullptr;
  void* const block = align_up(static_cast<char*>(heap_block) + sizeof(void*), boundary);
  if (large) platform::ask_for_large_pages(block, in_large_pages);
  heap_block_of(block) = heap_block;
  return block;
}

void ruk_aligned_free(void* block) {
  // The word is read just below the address, so this must be exactly the one that was handed out.
  if (block) ruk_memory.free(heap_block_of(block));
}

uint8_t* ruk_malloc_8u(int len) { return vector<uint8_t>(len); }
uint16_t* ruk_malloc_16u(int len) { return vector<uint16_t>(len); }
int32_t* ruk_malloc_32s(int len) { return vector<int32_t>(len); }
float* ruk_malloc_32f(int len) { return vector<float>(len); }
double* ruk_malloc_64f(int len) { return vector<double>(len); }
void ruk_vector_free(void* block) { ruk_aligned_free(block); }

uint8_t* ruk_malloc_8u_c1(int width, int height, int* step) {
  return image<uint8_t>(width, height, step);
}
uint16_t* ruk_malloc_16u_c1(int width, int height, int* step) {
  return image<uint16_t>(width, height, step);
}
int16_t* ruk_malloc_16s_c1(int width, int height, int* step) {
  return image<int16_t>(width, height, step);
}
int32_t* ruk_malloc_32s_c1(int width, int height, int* step) {
  return image<int32_t>(width, height, step);
}
float* ruk_malloc_32f_c1(int width, int height, int* step) {
  return image<float>(width, height, step);
}
// `width` counts pixels of three elements: 100 of them take 300 bytes, and the step is 320.
uint8_t* ruk_malloc_8u_c3(int width, int height, int* step) {
  return image<uint8_t>(width, height, step, 3);
}
int16_t* ruk_malloc_16s_c3(int width, int height, int* step) {
  return image<int16_t>(width, height, step, 3);
}
void ruk_image_free(void* block) { ruk_aligned_free(block); }
