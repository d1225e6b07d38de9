// Memory that the image processing unit can reach, and the addresses under which it sees it.
#pragma once

#include "base/page_memory.h"
#include "util/frame.h"

// It ends with its owner, which ends before the memory does.
class unit_mapping : immovable {
 public:
  ~unit_mapping() { unmap(); }

  // Both return the host's status, 0 for success. Nothing is mapped after a failure of either.
  int map(const qz_lx_acc_api& acc, void* memory, size_t size);
  int unmap();

  uint32_t address() const { return device_address; }  // 0 while nothing is mapped

 private:
  const qz_lx_acc_api* host = nullptr;
  uint32_t device_address = 0;
  size_t mapped_size = 0;
};

// Bytes from the context's allocator.
class unit_buffer {
 public:
  // They are zeros. False without memory.
  bool allocate(const qz_lx_context& ctx, size_t size);

  void* data() const { return bytes.get(); }
  size_t size() const { return bytes.get_deleter().size; }

 private:
  struct release {
    const qz_lx_context* ctx;
    size_t size;
    void operator()(void* buffer) const { qz_lx_free_buffer(ctx, buffer, size); }
  };
  std::unique_ptr<void, release> bytes;

 public:
  unit_mapping mapping;
};

// A frame, and where the unit sees it. It owns nothing.
struct device_frame : qz_frame {
  uint32_t address;
};

// An NV12 frame from the context's allocator, or one of the host's that is only mapped.
class unit_frame {
 public:
  unit_frame() = default;
  explicit unit_frame(const qz_frame& of_the_host) : frame(of_the_host) {}

  // Of any content; a stride of 0 stands for the width, rounded up to 64. False without memory.
  bool allocate(const qz_lx_context* ctx, ruk_size size, int stride = 0);
  bool is_allocated() const { return bool(buffer); }

  int map(const qz_lx_acc_api& acc) { return mapping.map(acc, frame.data, frame.size); }
  int unmap() { return mapping.unmap(); }

  // The frame, or another over its bytes.
  device_frame view() const { return {frame, mapping.address()}; }
  device_frame view(const qz_frame& other) const { return {other, mapping.address()}; }

  qz_frame frame = {};

 private:
  struct release {
    const qz_lx_context* ctx;
    void operator()(qz_frame_ext* record) const { qz_free_frame_ext(ctx, record); }
  };
  std::unique_ptr<qz_frame_ext, release> buffer;
  unit_mapping mapping;
};
