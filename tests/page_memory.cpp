// Page-aligned planes and buffers, from the heap and from a host.
#include "base/page_memory.h"

#include <gtest/gtest.h>

#include <cstring>

#include "platform/platform.h"

namespace {

// Checks where memory starts, how much of it can be written and what is refused, for planes with
// padded rows and for buffers that either a host or the heap provides. The host here is a pair of
// callbacks that log their calls in one shared string, which tells the two sources apart.
bool on_a_page(const void* block) {
  return block && reinterpret_cast<uintptr_t>(block) % platform::page_size() == 0;
}

TEST(page_memory, planes_start_on_a_page) {
  for (int element_size : {1, 2, 4, 8}) {
    for (int width : {1, 640, 5000}) {
      void* data;
      int step = 0;
      qz_lx_alloc_plane(&data, width, 3, element_size, &step);
      ASSERT_TRUE(on_a_page(data));
      // Rows are padded to a multiple of 64 bytes: 5000 bytes become 5056.
      EXPECT_EQ(step, (width * element_size + 63) / 64 * 64);
      // All of it can be written, and so can the page in front behind its first word.
      std::memset(data, 1, 3 * step);
      // Freeing comes after this write, so it may rely on nothing in the page in front but that
      // first word.
      const size_t headroom = platform::page_size() - sizeof(void*);
      std::memset(static_cast<char*>(data) - headroom, 1, headroom);
      qz_lx_free_plane(data);
    }
  }
  qz_lx_free_plane(nullptr);
}

TEST(page_memory, planes_that_cannot_be_are_null) {
  const struct {
    // Besides sizes that make no sense, these are products too large: 2^30 elements of 8 bytes
    // make a row of 2^33 bytes, which would be 0 in 32 bits.
    int width, height, element_size;
  } wrong[] = {{0, 5, 1},       {-1, 5, 1},        {5, 0, 1},        {5, 5, 3},
               {1 << 30, 1, 8}, {1, INT32_MAX, 1}, {1 << 29, 100, 8}};
  for (const auto [width, height, element_size] : wrong) {
    // Neither variable starts with the expected value, so the call has to write both even when it
    // fails.
    void* data = &data;
    int step = -1;
    qz_lx_alloc_plane(&data, width, height, element_size, &step);
    EXPECT_EQ(data, nullptr) << width << " x " << height << " x " << element_size;
    EXPECT_EQ(step, 0);
  }
}

// The block that the host's memory consists of, and what it was asked.
char host_block;
std::string asked;

// Hands out the address of a single char whatever the size, so the block may be compared but not
// filled.
void* host_alloc(void* isp, size_t size) {
  asked += "alloc " + std::to_string(size);
  return isp ? &host_block : nullptr;
}
// The host gets the size back on release, so callers must pass the same one to both calls.
void host_free(void*, void* block, size_t size, qz_lx_acc_api* acc) {
  asked += " free " + std::to_string(size);
  EXPECT_TRUE(block == &host_block && acc);
}

TEST(page_memory, buffers_come_from_a_host_that_offers_all) {
  const auto comes_from_host = [](const qz_lx_context* context) {
    asked.clear();
    void* buffer;
    qz_lx_alloc_buffer(context, &buffer, 5000);
    EXPECT_TRUE(buffer == &host_block || on_a_page(buffer));
    if (buffer != &host_block) std::memset(buffer, 1, 5000);
    qz_lx_free_buffer(context, buffer, 5000);
    // The exact log also rules out a second allocation, or a release to the wrong side.
    return asked == "alloc 5000 free 5000";
  };
  qz_lx_acc_api acc = {};
  // Any pointer but null will do, as host_alloc only tests it.
  acc.isp = &acc;
  const qz_lx_mem_callbacks both = {host_alloc, host_free}, one = {host_alloc, nullptr};
  // Each of the others lacks one thing, and the heap must then serve both the allocation and the
  // release.
  const qz_lx_context with_all = {&acc, nullptr, &both}, without_acc = {nullptr, nullptr, &both},
                      without_free = {&acc, nullptr, &one};
  EXPECT_TRUE(comes_from_host(&with_all));
  EXPECT_FALSE(comes_from_host(&without_acc));
  EXPECT_FALSE(comes_from_host(&without_free));
  EXPECT_FALSE(comes_from_host(nullptr));

  void* buffer = &buffer;
  // Rounded up to pages of 4096 bytes and with one page added, this size is exactly 2^32, which
  // would wrap to 0 in 32 bits.
  qz_lx_alloc_buffer(nullptr, &buffer, (size_t(1) << 32) - 8192 + 100);
  EXPECT_EQ(buffer, nullptr);
  qz_lx_free_buffer(nullptr, nullptr, 0);
}

}  // namespace
