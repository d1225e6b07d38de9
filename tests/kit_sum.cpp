// Sums, means, dot products and norms of float vectors.
#include <array>
#include <bit>
#include <cmath>
#include <numeric>

#include "kit/core/align.h"
#include "kit_test.h"

namespace {

// Of one vector, or of two for the difference and the dot product.
using reductions = std::array<float, 6>;
constexpr const char* names[] = {"accurate sum",           "fast sum", "norm",
                                 "norm of the difference", "mean",     "dot product"};

// The values are put `offset` bytes after a multiple of 32.
reductions reduce(const std::vector<float>& values, const std::vector<float>& other, int offset) {
  const int length = values.size();
  std::vector<char> memory(length * sizeof(float) + 64);
  char* const start = align_up(memory.data(), 32) + offset;
  std::memcpy(start, values.data(), length * sizeof(float));
  const auto* const src = reinterpret_cast<const float*>(start);
  reductions found;
  EXPECT_EQ(ruk_sum_32f(src, length, &found[0], ruk_hint_none), rukStsNoErr);
  EXPECT_EQ(ruk_sum_32f(src, length, &found[1], ruk_hint_fast), rukStsNoErr);
  EXPECT_EQ(ruk_norm_l2_32f(src, length, &found[2]), rukStsNoErr);
  EXPECT_EQ(ruk_norm_diff_l2_32f(src, other.data(), length, &found[3]), rukStsNoErr);
  EXPECT_EQ(ruk_mean_32f(src, length, &found[4], ruk_hint_fast), rukStsNoErr);
  EXPECT_EQ(ruk_dot_prod_32f(other.data(), src, length, &found[5]), rukStsNoErr);
  return found;
}

// Every short length, and one beyond each size of block; addresses with heads of every kind.
template <class Body>
void for_lengths_and_offsets(Body body) {
  std::vector<int> lengths(99);
  std::iota(lengths.begin(), lengths.end(), 1);
  lengths.insert(lengths.end(), {1100, 8300, 33000});
  for (int length : lengths) {
    for (int offset : {0, 4, 8, 13, 28}) body(length, offset);
  }
}

TEST(kit_sum, takes_every_element_once) {
  dice roll;
  for_lengths_and_offsets([&](int length, int offset) {
    std::vector<float> values(length);
    const std::vector<float> other(length, -1);
    float sum = 0, squares = 0, differences = 0;  // of small integers, exact in any order
    for (float& x : values) {
      x = roll.between(1, 9);
      sum += x;
      squares += x * x;
      differences += (x + 1) * (x + 1);
    }
    const reductions expected = {sum,          sum, std::sqrt(squares), std::sqrt(differences),
                                 sum / length, -sum};
    at_every_level([&](ruk_cpu_column) {
      EXPECT_EQ(reduce(values, other, offset), expected) << length << " at " << offset;
    });
  });
}

// Small values among huge ones that cancel: what is left of their sum tells the order of additions.
std::vector<float> cancelling(int length) {
  std::vector<float> values(length);
  for (int i = 0; i < length; i++) values[i] = 1 + 1.0f / (i % 97 + 3);
  for (int i = 0; i < length / 2; i += 2) {
    values[i] *= 0x1p36f;
    values[length - 1 - i] = -values[i];
  }
  return values;
}

// The digests were taken from the functions themselves: they tell that a result has changed, not
// which is right.
TEST(kit_sum, keeps_the_order_of_each_level) {
  using digests = std::array<uint32_t, 6>;  // of the bits of all results, for each reduction
  constexpr digests sse2 = {0x3AC0BD49, 0xDDBAD275, 0x66B8F6F5, 0xA38CFB50, 0x4A870600, 0x85D41F7A};
  constexpr digests sse3 = {0x13A27F6D, 0x3E341E5E, 0xB6A9DC50, 0xB83416E9, 0x7BA3E192, 0x0DC535BA};
  constexpr digests ssse3 = {0x13A27F6D, 0x3E341E5E, 0xB6A9DC50,
                             0xB83416E9, 0x7BA3E192, 0x67BC3C91};
  constexpr digests avx = {0xFBF57587, 0xFE785C08, 0xB6A9DC50, 0xB83416E9, 0x7883C490, 0x67BC3C91};
  constexpr digests avx2 = {0x97D44AAF, 0x70E27138, 0xB6A9DC50, 0xB83416E9, 0x24C76C33, 0x5248B1BF};
  constexpr digests expected[] = {sse2, sse3, ssse3, ssse3, ssse3, avx, avx2};
  at_every_level([&](ruk_cpu_column cpu) {
    digests found = {};
    for_lengths_and_offsets([&](int length, int offset) {
      const std::vector<float> values = cancelling(length);
      std::vector<float> tenths = values;
      for (float& x : tenths) x *= 0.1f;
      const reductions results = reduce(values, tenths, offset);
      for (size_t k = 0; k < found.size(); k++) {
        found[k] = found[k] * 31 + std::bit_cast<uint32_t>(results[k]);
      }
    });
    for (size_t k = 0; k < found.size(); k++) EXPECT_EQ(found[k], expected[cpu][k]) << names[k];
  });
}

TEST(kit_sum, squares_in_double_precision_only_at_the_lowest_level) {
  at_every_level([](ruk_cpu_column cpu) {
    const float norm = cpu == ruk_cpu_sse2 ? 1e20f : INFINITY;
    EXPECT_EQ(reduce({-1e20f}, {0}, 0), (reductions{-1e20f, -1e20f, norm, norm, -1e20f, 0}));
  });
}

TEST(kit_sum, checks_pointers_before_the_length) {
  float x = 1;
  EXPECT_EQ(ruk_sum_32f(&x, 0, nullptr, ruk_hint_fast), rukStsNullPtrErr);
  EXPECT_EQ(ruk_sum_32f(&x, 0, &x, ruk_hint_fast), rukStsSizeErr);
  EXPECT_EQ(ruk_norm_l2_32f(nullptr, 0, &x), rukStsNullPtrErr);
  EXPECT_EQ(ruk_norm_l2_32f(&x, -1, &x), rukStsSizeErr);
  EXPECT_EQ(ruk_norm_diff_l2_32f(&x, nullptr, 0, &x), rukStsNullPtrErr);
  EXPECT_EQ(ruk_norm_diff_l2_32f(&x, &x, 0, &x), rukStsSizeErr);
  EXPECT_EQ(ruk_mean_32f(&x, 0, nullptr, ruk_hint_none), rukStsNullPtrErr);
  EXPECT_EQ(ruk_mean_32f(&x, 0, &x, ruk_hint_none), rukStsSizeErr);
  EXPECT_EQ(ruk_dot_prod_32f(&x, nullptr, 0, &x), rukStsNullPtrErr);
  EXPECT_EQ(ruk_dot_prod_32f(&x, &x, 0, &x), rukStsSizeErr);
  EXPECT_EQ(x, 1);
}

}  // namespace
