// Memory of the kit: blocks that start at a multiple of 64 bytes.
#pragma once

#include <cstddef>
#include <cstdint>

// Where the kit's memory comes from: the platform's heap, unless a test puts its own in place.
struct ruk_memory_hooks {
  void* (*malloc)(size_t size);
  void (*free)(void* block);
};
extern ruk_memory_hooks ruk_memory;

// Null when the size is not positive or above 2^31 - 1, or there is no memory. Only
// ruk_aligned_free, or one of its two other names below, takes a block back; it ignores null.
void* ruk_aligned_malloc(int64_t size);
void ruk_aligned_free(void* block);

// Vectors of `len` elements.
uint8_t* ruk_malloc_8u(int len);
uint16_t* ruk_malloc_16u(int len);
int32_t* ruk_malloc_32s(int len);
float* ruk_malloc_32f(int len);
double* ruk_malloc_64f(int len);
void ruk_vector_free(void* block);

// Images whose rows start at multiples of 64 bytes. `step` takes the bytes from a row to the next,
// 0 for a size that is not positive.
uint8_t* ruk_malloc_8u_c1(int width, int height, int* step);
uint16_t* ruk_malloc_16u_c1(int width, int height, int* step);
int16_t* ruk_malloc_16s_c1(int width, int height, int* step);
int32_t* ruk_malloc_32s_c1(int width, int height, int* step);
float* ruk_malloc_32f_c1(int width, int height, int* step);
uint8_t* ruk_malloc_8u_c3(int width, int height, int* step);
int16_t* ruk_malloc_16s_c3(int width, int height, int* step);
void ruk_image_free(void* block);
