// Inversion, least squares and products of small matrices.
#include <algorithm>
#include <bit>
#include <cfenv>
#include <cmath>

#include "kit_test.h"

namespace {

using values = std::vector<float>;  // a matrix row after row, or a vector

constexpr float infinity = std::numeric_limits<float>::infinity();
constexpr float not_a_number = std::numeric_limits<float>::quiet_NaN();

// Values from -1 to 1 that use all their bits.
values random_values(dice& roll, int count) {
  values drawn(count);
  // The conversion rounds to the 24 bits of a float before the exact scaling by a power of two, so
  // both ends can occur: 2^31 - 1 rounds up to 2^31 and gives 1.
  for (float& value : drawn) value = float(roll.any<int32_t>()) * 0x1p-31f;
  return drawn;
}

// A matrix that is far from singular: each column has one large element, in a row of its own.
values regular_matrix(dice& roll, int width, int height) {
  values a = random_values(roll, width * height);
  const int shift = roll.between(0, height - 1);
  // Column j gets its large element in row (j + shift) % height: at height 5 and shift 4, columns
  // 0, 1, 2 use rows 4, 0, 1. The rows differ only while width <= height. The element is at least
  // 2 * width - 1, more than the width - 1 that the others in its row can add up to.
  for (int j = 0; j < width; j++) a[(j + shift) % height * width + j] += float(2 * width);
  return a;
}

values diagonal(const values& elements) {
  const size_t order = elements.size();
  values a(order * order);
  for (size_t i = 0; i < order; i++) a[i * order + i] = elements[i];
  return a;
}

// Comparing patterns instead of floats tells -0 from 0, which == holds equal.
std::vector<uint32_t> bits(const values& numbers) {
  std::vector<uint32_t> patterns;
  for (float number : numbers) patterns.push_back(std::bit_cast<uint32_t>(number));
  return patterns;
}

// The product of two matrices, summed in double.
values times(const values& a, const values& b, size_t inner) {
  const size_t width = b.size() / inner;
  values product(a.size() / inner * width);
  for (size_t i = 0; i < product.size(); i++) {
    double sum = 0;
    for (size_t k = 0; k < inner; k++)
      sum += double(a[i / width * inner + k]) * b[k * width + i % width];
    product[i] = float(sum);
  }
  return product;
}

// The assertion leaves only this function, so the caller goes on after the first element that is
// off. `found` must have at least as many elements as `expected`.
void expect_near(const values& found, const values& expected, float tolerance) {
  for (size_t i = 0; i < expected.size(); i++) ASSERT_NEAR(found[i], expected[i], tolerance) << i;
}

// A matrix or a vector in memory, with a filler between its elements and nothing after the last.
class operand {
 public:
  static constexpr uint8_t filler = 0x5a;

  // Its elements lie `spacing` floats apart, the first `offset` bytes after a multiple of 64.
  operand(const values& elements, int width, int spacing = 1, int offset = 0)
      : stride(4 * spacing),
        row_stride(stride * width + 4 * (spacing - 1)),
        width(width),
        count(elements.size()),
        offset(offset),
        size(place(count - 1) + 4),
        bytes(static_cast<uint8_t*>(operator new(size, alignment))) {
    std::memset(bytes, filler, size);
    // The offset can be any number of bytes, so an element need not be aligned as a float and is
    // copied bytewise.
    for (size_t i = 0; i < count; i++) std::memcpy(bytes + place(i), &elements[i], 4);
  }
  // At any address, and contiguous two times out of three.
  operand(const values& elements, int width, dice& roll)
      : operand(elements, width, std::max(roll.between(0, 2), 1), roll.between(0, 63)) {}
  // The object owns its memory, and a copy would free it a second time.
  operand(const operand&) = delete;
  ~operand() { operator delete(bytes, alignment); }

  // Points at the first element, past the `offset` bytes of filler before it.
  float* data() const { return reinterpret_cast<float*>(bytes + offset); }

  // The elements, after a look at the filler.
  values read() const {
    values elements(count);
    std::vector<uint8_t> rest(bytes, bytes + size);
    // Each element is taken out of a copy and overwritten with filler. After that every byte of
    // the copy must be filler, or something was written before the first element or into a gap.
    // The operand itself stays as it is and can be read again.
    for (size_t i = 0; i < count; i++) {
      std::memcpy(&elements[i], &rest[place(i)], 4);
      std::memset(&rest[place(i)], filler, 4);
    }
    EXPECT_EQ(size_t(std::ranges::count(rest, filler)), size);
    return elements;
  }

  // In bytes, as the functions under test take them.
  const int stride, row_stride;

 private:
  static constexpr std::align_val_t alignment{64};
  // Uses the members width, offset and both strides, so these must be declared before `size`,
  // whose initializer calls it.
  size_t place(size_t i) const { return offset + i / width * row_stride + i % width * stride; }

  const size_t width, count, offset, size;
  uint8_t* const bytes;
};

// The buffer goes in as a bare pointer without strides, so callers must keep it contiguous.
ruk_status invert(const operand& a, const operand& buffer, const operand& inverse, int order) {
  return ruk_matrix_invert_32f(a.data(), a.row_stride, a.stride, buffer.data(), inverse.data(),
                               inverse.row_stride, inverse.stride, order);
}

ruk_status decompose(const operand& a, const operand& buffer, const operand& qr, int width,
                     int height) {
  return ruk_matrix_qr_decomp_32f(a.data(), a.row_stride, a.stride, buffer.data(), qr.data(),
                                  qr.row_stride, qr.stride, width, height);
}

ruk_status solve(const operand& qr, const operand& buffer, const operand& b, const operand& x,
                 int width, int height) {
  return ruk_matrix_qr_back_subst_32f(qr.data(), qr.row_stride, qr.stride, buffer.data(), b.data(),
                                      b.stride, x.data(), x.stride, width, height);
}

// The result is written to an operand of its own, so reading it also checks the filler around it.
// `spacing` applies to that result only; a and x bring their own strides.
values product(const operand& a, const operand& x, int width, int height, int spacing = 1) {
  const operand y(values(height), height, spacing);
  EXPECT_EQ(ruk_matrix_mul_mv_32f(a.data(), a.row_stride, a.stride, width, height, x.data(),
                                  x.stride, width, y.data(), y.stride),
            rukStsNoErr);
  return y.read();
}

// At these orders the inversion does without the buffer, and so does the solution of a square
// system.
bool is_fixed_order(int order) { return order >= 3 && order <= 6; }

TEST(kit_matrix, inverts) {
  at_every_level([](ruk_cpu_column) {
    dice roll;
    for (int i = 0; i < 300; i++) {
      const int order = i < 8 ? 10 + i : 1 + i % 9;  // up to 17, where another way begins
      SCOPED_TRACE(order);
      const values a = regular_matrix(roll, order, order);
      // Order 2 and those from 7 on work in order * (order + 1) floats, 6 at order 2 and 306 at
      // order 17. The others get a single 7, which must still be there at the end.
      const bool needs_buffer = order > 1 && !is_fixed_order(order);
      const operand buffer(values(needs_buffer ? order * (order + 1) : 1, 7), 1, 1, i % 4);
      const operand inverse(values(a.size()), order, roll);
      ASSERT_EQ(invert(operand(a, order, roll), buffer, inverse, order), rukStsNoErr);
      expect_near(times(a, inverse.read(), order), diagonal(values(order, 1)), 2e-6f);
      EXPECT_TRUE(needs_buffer || buffer.read() == values{7});
    }
  });
}

// The inverse, or nothing if the matrix is singular.
values inverse_of(const values& a, int spacing = 1) {
  const int order = int(std::sqrt(a.size()));
  // The output starts as all sevens, to show below whether a refused inversion has written to it.
  const values before(a.size(), 7);
  const operand inverse(before, order, spacing);
  const operand buffer(values(order * (order + 1)), 1);
  // The flag is sticky, so it is cleared right before the call; otherwise an earlier division
  // would be blamed on the inversion.
  std::feclearexcept(FE_DIVBYZERO);
  const ruk_status status = invert(operand(a, order, spacing), buffer, inverse, order);
  EXPECT_FALSE(std::fetestexcept(FE_DIVBYZERO));  // would stop a host that traps it
  if (status == rukStsNoErr) return inverse.read();
  EXPECT_EQ(status, rukStsSingularErr);
  // A singular matrix leaves the output untouched, except at orders 5 and 6, where it may be
  // overwritten.
  EXPECT_TRUE(order == 5 || order == 6 || inverse.read() == before);
  return {};
}

TEST(kit_matrix, gives_exact_inverses) {
  constexpr float tiny = 0x1p-122f;  // the threshold of order 2, which stands in for zero minors
  // {2, 0, 0, 3} has the determinant 6: the diagonal becomes 3/6 and 2/6, and each zero counts as
  // tiny, which gives -tiny/6. In the last case the signs of the cofactors leave -0 at every odd
  // index, which only a comparison of bits can see.
  const struct {
    values a, inverse;
  } cases[] = {
      {{-4}, {-0.25}},
      {{2, 0, 0, 3}, {0.5, -tiny * (1.f / 6), -tiny * (1.f / 6), 1.f / 3}},
      {{0, 1, 1, 0}, {-tiny, 1, 1, -tiny}},
      {diagonal({0x1p-120f, 1, 1}), {0x1p120f, -0.f, 0, -0.f, 1, -0.f, 0, -0.f, 1}},
  };
  at_every_level([&](ruk_cpu_column) {
    for (const auto& c : cases) EXPECT_EQ(bits(inverse_of(c.a)), bits(c.inverse));
  });
}

TEST(kit_matrix, tells_singular_matrices) {
  // The limit is 2 * order^3 times 2^-126: 2^-125 at order 1, 2^-119 at order 4, 250 * 2^-126 at
  // order 5 and 432 * 2^-126 at order 6. Order 2 does not go by the determinant alone: 2^-123
  // beside 1e10 is refused although the product is far above the limit. A NaN is singular at order
  // 1 but passes within order 3.
  const struct {
    values a;
    bool singular;
  } cases[] = {
      // At the threshold: order 1 and the determinant of an elimination fail, the rest passes.
      {{0x1p-125f}, true},
      {{0x1p-124f}, false},
      {diagonal({0x1p-122f, 1}), true},
      {diagonal({0x1p-122f, 2}), false},
      {diagonal({0x1p-123f, 1e10}), true},
      {diagonal({0x1p-121f, 1, 1}), true},
      {diagonal({0x1p-119f, 1, 1, 1}), false},
      {diagonal({0x1p-120f, 1, 1, 1}), true},
      {diagonal({250 * 0x1p-126f, 1, 1, 1, 1}), false},
      {diagonal({1, 1, 1, 1, 249 * 0x1p-126f}), true},
      {diagonal({1, 432 * 0x1p-126f, 1, 1, 1, 1}), false},
      {diagonal({1, 431 * 0x1p-126f, 1, 1, 1, 1}), true},
      {diagonal({1, 1, 1, 0, 1, 1, 1}), true},
      {{0.3, 0.5, 0.9, 0.1, 0.7, 1.3, 0.1, 0.7, 1.3}, true},  // equal rows
      {{not_a_number}, true},
      {diagonal({1, not_a_number, 1}), false},
  };
  at_every_level([&](ruk_cpu_column cpu) {
    for (int spacing : {1, 2}) {
      for (const auto& c : cases) {
        EXPECT_EQ(inverse_of(c.a, spacing).empty(), c.singular) << testing::PrintToString(c.a);
      }
      // The whole determinant is large enough; that of the core which pivots leave is not.
      const values badly_scaled = diagonal({1e20, 1e-10, 1e-10, 1e-10, 1e-10});
      EXPECT_EQ(inverse_of(badly_scaled, spacing).empty(), spacing == 1 && cpu != ruk_cpu_sse2);
    }
  });
}

// From this order on the threshold's 2 * order^3 is beyond 32 bits.
TEST(kit_matrix, tells_large_singular_matrices) {
  // 2 * 1024^3 is 2^31, one more than a signed 32-bit integer holds. A limit that wrapped to a
  // negative number would let the zero determinant of this matrix pass.
  EXPECT_TRUE(inverse_of(values(1024 * 1024)).empty());
}

// The residual of a least-squares solution is orthogonal to every column.
TEST(kit_matrix, solves_least_squares) {
  at_every_level([](ruk_cpu_column) {
    dice roll;
    for (int i = 0; i < 300; i++) {
      const int width = roll.between(1, 9);
      // Every third system is square and has an exact solution; the rest have up to 70 surplus
      // rows.
      const int height = width + (i % 3 == 0 ? 0 : roll.between(1, 70));
      SCOPED_TRACE(testing::Message() << height << " x " << width);
      const values a = regular_matrix(roll, width, height);
      const values b = random_values(roll, height);
      const operand src(a, width, roll);
      const operand apart(values(a.size()), width, roll);
      // Every other round decomposes in place, with the source as the destination.
      const operand& qr = i % 2 ? apart : src;
      const operand buffer(values(height), 1, 1, roll.between(0, 63));
      ASSERT_EQ(decompose(src, buffer, qr, width, height), rukStsNoErr);

      const values before = buffer.read();
      const operand x(values(width), width, roll);
      ASSERT_EQ(solve(qr, buffer, operand(b, height, roll), x, width, height), rukStsNoErr);
      values residual = times(a, x.read(), width);
      for (int k = 0; k < height; k++) residual[k] -= b[k];
      // The residual goes in as one row of `height` elements, so the product has one sum for each
      // column of a, and all of them should vanish.
      expect_near(times(residual, a, height), values(width), 5e-5f);
      // The solution uses the buffer as its workspace and changes it, except for squares of a
      // fixed order, where it must stay as the decomposition left it.
      EXPECT_EQ(buffer.read() == before, width == height && is_fixed_order(width));
    }
  });
}

TEST(kit_matrix, gives_exact_decompositions) {
  // R takes the sign opposite to the pivot: {3, 4} has the norm 5, so R is -5 and the reflector (3
  // + 5, 4) is stored divided by its first element, as 4/8 = 0.5. For {0, 2} R is 2 and the
  // reflector (-2, 2) gives -1. A refused matrix keeps the columns finished before the failure.
  // The last two cases enclose the smallest norm accepted, between 2^-12 and 2^-11.
  const struct {
    int width;
    values a, qr;
    ruk_status status = rukStsNoErr;
  } cases[] = {
      {1, {0}, {0}},
      {1, {3, 4}, {-5, 0.5}},
      {1, {0, 2}, {2, -1}},  // a zero pivot counts as negative
      {1, {-1, 0}, {1, -0.f}},
      {3, diagonal({1, 1, 1}), diagonal({-1, -1, 1})},
      {2, {3, 0, 4, 0}, {-5, 0, 0.5, 0}},  // the last column of a square is not tested
      {2, {3, 0, 4, 0, 0, 0}, {-5, 0, 0.5, 0, 0, 0}, rukStsDivByZeroErr},
      {1, {0x1p-12f, 0}, {0x1p-12f, 0}, rukStsDivByZeroErr},
      {1, {0x1p-11f, 0}, {-0x1p-11f, 0}},
  };
  at_every_level([&](ruk_cpu_column) {
    for (const auto& c : cases) {
      const int height = c.a.size() / c.width;
      const operand qr(c.a, c.width);
      EXPECT_EQ(decompose(qr, operand(values(height), 1), qr, c.width, height), c.status);
      EXPECT_EQ(bits(qr.read()), bits(c.qr));
    }
  });
}

TEST(kit_matrix, gives_exact_solutions) {
  at_every_level([](ruk_cpu_column) {
    const operand b({3, 4}, 2);
    const operand buffer({7, 7}, 2);
    const operand x({7, 7}, 2);
    // The reflector is (1, 0.5). Its product with b is 5 and its square 1.25, so b loses 2 * 5 /
    // 1.25 = 8 times the reflector and becomes (-5, 0), which stays in the buffer. Then x is -5 /
    // -5 = 1, and the second 7 in x lies beyond the width.
    EXPECT_EQ(solve(operand({-5, 0.5}, 1), buffer, b, x, 1, 2), rukStsNoErr);
    EXPECT_EQ(x.read(), (values{1, 7}));
    EXPECT_EQ(buffer.read(), (values{-5, 0}));
    // A zero on the diagonal of R is no error here. The reflection turns b into (-3, 4); 4 / 0
    // gives infinity, and -3 less infinity gives the other element.
    EXPECT_EQ(solve(operand({1, 1, 0, 0}, 2), buffer, b, x, 2, 2), rukStsNoErr);
    EXPECT_EQ(x.read(), (values{-infinity, infinity}));
  });
}

TEST(kit_matrix, multiplies) {
  at_every_level([](ruk_cpu_column) {
    dice roll;
    for (int i = 0; i < 400; i++) {
      const int width = roll.between(1, i % 2 ? 7 : 80);
      // A quarter of the rounds are squares of order 1 to 7, which take in all the fixed orders.
      const int height = i % 4 == 1 ? width : roll.between(1, 20);
      const values a = random_values(roll, width * height);
      const values x = random_values(roll, width);
      const values y =
          product(operand(a, width, roll), operand(x, width, roll), width, height, 1 + i % 5 / 4);
      expect_near(y, times(a, x, width), 1e-5f);
    }
    // Only the sums of the fixed squares start from a product.
    const operand ones(values(3, 1), 3);
    // -0 plus -0 stays -0, but a sum that starts from 0 ends as 0. The sign of the result thus
    // shows how the sum began.
    EXPECT_EQ(bits(product(operand(values(9, -0.f), 3), ones, 3, 3)), bits(values(3, -0.f)));
    EXPECT_EQ(bits(product(operand(values(6, -0.f), 3), ones, 3, 2)), bits(values(2, 0)));
  });
}

TEST(kit_matrix, reads_exchanged_strides_as_the_transpose) {
  at_every_level([](ruk_cpu_column) {
    const values a = {1, 2, 3, 0, 1, 4, 5, 6, 0};
    values inverse(9);
    float buffer;
    // An element stride of 12 and a row stride of 4 walk down the columns of `a`, while the
    // inverse is written row by row. The result is therefore the transpose of the inverse of `a`.
    // One float will do as the buffer, since order 3 does not use it.
    EXPECT_EQ(ruk_matrix_invert_32f(a.data(), 4, 12, &buffer, inverse.data(), 12, 4, 3),
              rukStsNoErr);
    EXPECT_EQ(inverse, (values{-24, 20, -5, 18, -15, 4, 5, -4, 1}));
  });
}

// Many results in one number.
struct digest {
  uint32_t value = 0;
  void add(const values& results) {
    // Rotation, exclusive or and multiplication by an odd number can all be undone, so a single
    // changed pattern always changes the final value. The order of the results counts too.
    for (uint32_t pattern : bits(results)) value = (std::rotl(value, 5) ^ pattern) * 2654435761u;
  }
};

// The last bits of a sum show the order of its additions. The digests hold each level to its own.
// They were taken from the functions themselves: they tell that a result has changed, not which is
// right.

// Over all sizes of row groups, widths on both sides of each limit, and every kind of alignment.
TEST(kit_matrix, keeps_the_orders_of_sums_in_products) {
  // At width 1 there is nothing to add up, so all levels share one digest.
  const struct {
    int width;
    uint32_t up_to_sse41, avx, avx2;
  } cases[] = {
      {1, 0x5cc761a0, 0x5cc761a0, 0x5cc761a0},    {3, 0x0ed15f6c, 0x0ed15f6c, 0x8d78e73e},
      {4, 0xa119981c, 0x33f8e7d6, 0x706cf8d5},    {5, 0xd0593486, 0xe9c6c201, 0x7b59b328},
      {6, 0x23912876, 0xd8529627, 0x7b94765e},    {7, 0xd22b8b00, 0x9259de62, 0xe4d79f04},
      {8, 0x64395c7f, 0xc966ec1f, 0x637f6b73},    {11, 0xd45f145a, 0x9d19832b, 0x645e4fd1},
      {15, 0x04306927, 0x81f3f771, 0xfa1f803c},   {16, 0x9f5e260e, 0x154c03e7, 0xce0b9848},
      {23, 0x90379e58, 0x31590bf1, 0xcebd8a27},   {24, 0x0717c252, 0x791e8d5d, 0x044ff145},
      {40, 0xb8c9c58c, 0x329d6936, 0xe836b5f2},   {56, 0xed30e018, 0x153a9ab9, 0x3e5925b3},
      {57, 0x13374826, 0xbe4bb763, 0x5ec4f880},   {75, 0xc95c5f88, 0x588aa8c0, 0xcca68686},
      {1199, 0xe699d3c4, 0xbb65d002, 0xf8a52427}, {1200, 0x9040aac7, 0x38da5170, 0xd3cf8381},
  };
  at_every_level([&](ruk_cpu_column cpu) {
    for (const auto& [width, up_to_sse41, avx, avx2] : cases) {
      // Each width starts with new dice, so rows can be added to the table without disturbing the
      // others. Any change to the heights, the offsets or the order of the draws changes every
      // digest.
      dice roll;
      digest results;
      for (int height = 1; height <= 11; height++) {
        const operand a(random_values(roll, width * height), width);
        const values x = random_values(roll, width);
        // In bytes: 2 puts x off the alignment of a float, the others keep it.
        for (int offset : {0, 2, 4, 16, 28}) {
          results.add(product(a, operand(x, width, 1, offset), width, height));
        }
        results.add(product(a, operand(x, width, 2), width, height));
      }
      const uint32_t expected = cpu == ruk_cpu_avx2 ? avx2 : cpu == ruk_cpu_avx ? avx : up_to_sse41;
      EXPECT_EQ(results.value, expected) << "width " << width;
    }
  });
}

TEST(kit_matrix, keeps_the_orders_of_sums_in_decompositions) {
  // One row for each spacing, one column for each level, indexed by the level itself.
  constexpr uint32_t digests[][7] = {
      {0xe1a7500e, 0xe1a7500e, 0xb4b37355, 0xb4b37355, 0x26f90429, 0x9798bd1c, 0xd33181ab},
      {0xaf1de2d0, 0xaf1de2d0, 0x1c3cf120, 0x1c3cf120, 0xfd303a10, 0x8662aeb8, 0xff6be931},
  };
  constexpr int width = 3;
  at_every_level([&](ruk_cpu_column cpu) {
    for (int spacing : {1, 2}) {
      dice roll;
      digest results;
      for (int height = width; height <= 50; height++) {
        const operand qr(random_values(roll, width * height), width, spacing);
        // Moves the buffer through the offsets 0 to 24 in steps of one float.
        const operand buffer(values(height), 1, 1, height % 7 * 4);
        ASSERT_EQ(decompose(qr, buffer, qr, width, height), rukStsNoErr);
        results.add(qr.read());
      }
      EXPECT_EQ(results.value, digests[spacing - 1][cpu]) << "spacing " << spacing;
    }
  });
}

// Equal pivots and minors that vanish are the rule in every other matrix.
TEST(kit_matrix, keeps_the_order_of_eliminations) {
  at_every_level([](ruk_cpu_column cpu) {
    dice roll;
    digest results;
    for (int i = 0; i < 220; i++) {
      // Orders 7 to 17, so none of the fixed orders takes part.
      const int order = 7 + i % 11;
      values a = random_values(roll, order * order);
      // Rounding leaves only -1, 0 and 1. Matrices that turn out singular add nothing to the
      // digest.
      if (i % 2) std::ranges::transform(a, a.begin(), roundf);
      results.add(inverse_of(a));
    }
    EXPECT_EQ(results.value, cpu == ruk_cpu_avx2 ? 0x2d238549 : 0x2625b89c);
  });
}

TEST(kit_matrix, checks_arguments_in_order) {
  at_every_level([](ruk_cpu_column) {
    const float a[9] = {};
    float w[12];
    float d[9];
    // Most of these calls have two faults, and the status tells which is found first: null
    // pointers come before sizes, and sizes before strides. The product compares its two lengths
    // before it looks at the strides.
    EXPECT_EQ(ruk_matrix_invert_32f(a, 12, 4, nullptr, d, 12, 4, 0), rukStsNullPtrErr);
    EXPECT_EQ(ruk_matrix_invert_32f(a, 6, 4, w, d, 12, 4, 0), rukStsSizeErr);
    EXPECT_EQ(ruk_matrix_qr_decomp_32f(a, 12, 4, nullptr, d, 12, 4, 0, 3), rukStsNullPtrErr);
    EXPECT_EQ(ruk_matrix_qr_decomp_32f(a, 6, 4, w, d, 12, 4, 3, 0), rukStsSizeErr);
    EXPECT_EQ(ruk_matrix_qr_decomp_32f(a, 12, 4, w, d, 12, 4, 3, 2), rukStsSizeMatchMatrixErr);
    EXPECT_EQ(ruk_matrix_qr_back_subst_32f(a, 12, 4, nullptr, a, 4, d, 4, 0, 3), rukStsNullPtrErr);
    EXPECT_EQ(ruk_matrix_qr_back_subst_32f(a, 6, 4, w, a, 4, d, 4, 0, 3), rukStsSizeErr);
    EXPECT_EQ(ruk_matrix_qr_back_subst_32f(a, 12, 4, w, a, 4, d, 4, 3, 2),
              rukStsSizeMatchMatrixErr);
    EXPECT_EQ(ruk_matrix_mul_mv_32f(a, 12, 4, 0, 3, nullptr, 4, 3, d, 4), rukStsNullPtrErr);
    EXPECT_EQ(ruk_matrix_mul_mv_32f(a, 12, 4, 3, 3, a, 4, 0, d, 4), rukStsSizeErr);
    EXPECT_EQ(ruk_matrix_mul_mv_32f(a, 6, 4, 3, 3, a, 4, 4, d, 4), rukStsSizeMatchMatrixErr);

    constexpr ruk_status refused = rukStsStrideMatrixErr;
    // Zero, no multiple of 4, and negative, each tried in every stride while the others are valid.
    // The decomposition and the solution also get fewer rows than columns, which shows that they
    // check strides before that mismatch.
    for (int bad : {0, 6, -4}) {
      for (int place = 0; place < 4; place++) {
        int s[4] = {4, 4, 4, 4};
        s[place] = bad;
        EXPECT_EQ(ruk_matrix_invert_32f(a, s[0], s[1], w, d, s[2], s[3], 1), refused);
        EXPECT_EQ(ruk_matrix_qr_decomp_32f(a, s[0], s[1], w, d, s[2], s[3], 3, 2), refused);
        EXPECT_EQ(ruk_matrix_qr_back_subst_32f(a, s[0], s[1], w, a, s[2], d, s[3], 3, 2), refused);
        EXPECT_EQ(ruk_matrix_mul_mv_32f(a, s[0], s[1], 3, 3, a, s[2], 3, d, s[3]), refused);
      }
    }
  });
}

}  // namespace
