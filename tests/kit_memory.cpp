// The kit's allocators.
#include <fstream>

#include "kit_test.h"
#include "platform/platform.h"

namespace {

// Judges the allocators by what they hand back: the address, the row step and null for a refused
// size. One test reads the system's list of mappings to see whether a block is marked for large
// pages. Another swaps the malloc hook in ruk_memory to learn how many bytes are really asked for.
// That hook is shared state, so it is put back right after the one call it watches.
TEST(kit_memory, blocks_start_at_multiples_of_64) {
  for (int size : {1, 63, 64, 65, 100000, 3000000}) {
    uint8_t* const block = ruk_malloc_8u(size);
    ASSERT_NE(block, nullptr);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 64, 0u);
    std::memset(block, 0xAA, size);
    ruk_vector_free(block);
  }
  EXPECT_EQ(ruk_aligned_malloc(0), nullptr);
  // The size travels as 64 bits, so 2^31 arrives whole and has to be refused for being one more
  // than INT32_MAX.
  EXPECT_EQ(ruk_aligned_malloc(int64_t(1) << 31), nullptr);
  EXPECT_EQ(ruk_malloc_64f(-5), nullptr);
  EXPECT_EQ(ruk_malloc_64f(1 << 28), nullptr);  // 2^31 bytes
  ruk_image_free(nullptr);
}

// Whether the system may put large pages where `address` lies.
bool takes_large_pages(const void* address) {
  std::ifstream mappings("/proc/self/smaps");
  const uintptr_t place = reinterpret_cast<uintptr_t>(address);
  bool is_here = false;
  // An entry begins with its address range and its VmFlags come later, so is_here, once set by the
  // range, must hold over the lines between them.
  for (std::string line; std::getline(mappings, line);) {
    uintptr_t start, end;
    if (std::sscanf(line.c_str(), "%lx-%lx", &start, &end) == 2) {
      is_here = start <= place && place < end;
    } else if (is_here && line.starts_with("VmFlags:")) {
      return line.find(" hg") != std::string::npos;
    }
  }
  return false;
}

TEST(kit_memory, large_images_lie_in_large_pages) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "A sanitizer has a heap of its own.";
#endif
  const auto expect_them = [](int size, bool at_the_end) {
    uint8_t* const image = ruk_malloc_8u(size);
    EXPECT_TRUE(takes_large_pages(image));
    EXPECT_EQ(takes_large_pages(image + size - 1), at_the_end) << size;
    ruk_image_free(image);
  };
  expect_them(3'000'000, true);
  expect_them(100 * platform::large_page + 8192, false);  // another page would be nearly empty
  // It lives to the end of the test, so the call below runs beside it and must still get large
  // pages.
  const platform::heap_user user;
  expect_them(3'000'000, true);
}

TEST(kit_memory, vectors_hold_all_their_elements) {
  const auto holds = [](auto allocate) {
    constexpr int len = 1000;
    // Static, so that the hook can write to it without a capture.
    static size_t asked;
    const auto heap = ruk_memory.malloc;
    ruk_memory.malloc = [](size_t size) { return std::malloc(asked = size); };
    auto* const vector = allocate(len);
    ruk_memory.malloc = heap;
    ruk_vector_free(vector);
    // 1000 doubles need 8000 bytes. Room for alignment may be added, so a larger request passes,
    // while one that took the count for bytes would fail.
    return vector && asked >= len * sizeof *vector;
  };
  EXPECT_TRUE(holds(ruk_malloc_16u));
  EXPECT_TRUE(holds(ruk_malloc_32s));
  EXPECT_TRUE(holds(ruk_malloc_32f));
  EXPECT_TRUE(holds(ruk_malloc_64f));
}

TEST(kit_memory, image_rows_start_at_multiples_of_64) {
  int step = -1;
  const auto step_of = [&](auto* image) {
    EXPECT_NE(image, nullptr);
    ruk_image_free(image);
    // The allocation is an argument, so it has run and written step before this body starts.
    return step;
  };
  EXPECT_EQ(step_of(ruk_malloc_8u_c1(64, 3, &step)), 64);
  EXPECT_EQ(step_of(ruk_malloc_8u_c1(65, 3, &step)), 128);
  EXPECT_EQ(step_of(ruk_malloc_8u_c3(22, 3, &step)), 128);
  EXPECT_EQ(step_of(ruk_malloc_16u_c1(33, 3, &step)), 128);
  EXPECT_EQ(step_of(ruk_malloc_16s_c1(33, 3, &step)), 128);
  EXPECT_EQ(step_of(ruk_malloc_32s_c1(17, 3, &step)), 128);
  EXPECT_EQ(step_of(ruk_malloc_16s_c3(11, 3, &step)), 128);
  EXPECT_EQ(step_of(ruk_malloc_32f_c1(16, 3, &step)), 64);
  EXPECT_EQ(ruk_malloc_8u_c1(4, 4, nullptr), nullptr);
  EXPECT_EQ(ruk_malloc_8u_c1(0, 4, &step), nullptr);
  EXPECT_EQ(step, 0);
  // 65536 rows of 65536 bytes are 2^32 bytes: the block is refused, yet the step is still
  // reported.
  EXPECT_EQ(ruk_malloc_8u_c1(65536, 65536, &step), nullptr);
  EXPECT_EQ(step, 65536);
}

TEST(kit_status, every_code_has_a_text) {
  const auto text = [](int code) { return std::string(ruk_get_status_string(ruk_status(code))); };
  EXPECT_EQ(text(0), "rukStsNoErr: No errors.");
  EXPECT_EQ(text(-8), "rukStsNullPtrErr: Null pointer error.");
  EXPECT_EQ(text(-9700), "Error at loading of %s library");
  EXPECT_EQ(text(38), "rukStsSymKernelExpected: The Kernel is not symmetric.");
  for (int returned : {18, 19, 28, 29, 30, 38}) {
    EXPECT_EQ(text(returned).find("does not carry"), std::string::npos) << returned;
  }
  EXPECT_EQ(text(51).rfind("rukStsFeaturesCombination: ", 0), 0u);
  for (int unknown : {52, -10000, -9996, -232, -165, -89, -84, -68}) {
    EXPECT_EQ(text(unknown), "rukStsUnknownStatusCodeErr: Unknown status code.") << unknown;
  }
}

}  // namespace
