// What a camera host and the library share: the host's services and the data that it hands over.
#pragma once

#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

// The host's log. Each callback takes a line without its line feed, and a null pointer. One that
// is null has its lines dropped or sent to another.
typedef struct qz_lx_log_env {
  void (*debug)(const char* line, void* reserved);
  void (*error)(const char* line, void* reserved);
  void (*info)(const char* line, void* reserved);
} qz_lx_log_env;

// The host's access to its image processing unit.
typedef struct qz_lx_acc_api {
  void* isp_handle;
} qz_lx_acc_api;

// Memory that the image processing unit can reach. `free` is given the size that `alloc` was.
typedef struct qz_lx_mem_callbacks {
  void* (*alloc)(void* isp_handle, size_t size);
  void (*free)(void* isp_handle, void* block, size_t size, qz_lx_acc_api* acc);
} qz_lx_mem_callbacks;

// Tuning parameters, as a file of the camera module holds them.
typedef struct qz_lx_binary_data {
  const void* data;
  uint32_t size;
} qz_lx_binary_data;

#ifdef __cplusplus
}
#endif
