// The float functions: their values, their special cases, and what tells the levels apart.
#include <xmmintrin.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cfenv>
#include <cfloat>
#include <cmath>

#include "kit_test.h"

namespace {

using floats = std::vector<float>;

uint32_t bits(float x) { return std::bit_cast<uint32_t>(x); }
// The patterns of positive floats rise with their values. So ordinary can draw a pattern between
// those of its bounds, which spreads the numbers evenly over the exponents, and distance can
// subtract two patterns: 0x3F800001 is one step from 0x3F800000.
float with_bits(uint32_t pattern) { return std::bit_cast<float>(pattern); }

// A positive number of any ordinary size.
float ordinary(dice& roll) { return with_bits(roll.between(bits(0x1p-40f), bits(0x1p40f))); }

// How many floats lie between two of one sign.
int distance(float a, float b) { return std::abs(int(bits(a) - bits(b))); }

// Two images of ordinary numbers, the first positive and the second negative.
struct operands {
  // Source and destination at once in many of the calls, so a rule must be applied to the values
  // it held before.
  float* a;
  int aStep;
  const float* b;
  int bStep;
  ruk_size roi;
  int len;  // of the first row
};

// A call that writes over `a`, and what it is to store, to so many units of the last place.
struct example {
  ruk_status (*call)(operands);
  float (*rule)(float a, float b);
  // At 0 the result must match bit for bit, even in the sign of a zero.
  int tolerance = 0;
};

// Works out the expected values while filling the operands, because the call then overwrites a.
// Element i sits in column i % width of row i / width, for vectors and images alike.
void check(dice& roll, const example& function, ruk_size roi) {
  const int grain = roi.height == 1 ? 1 : sizeof(float);  // vectors may start anywhere
  test_image<float> a(roll, roi.width, roi.height, 0, grain);
  test_image<float> b(roll, roi.width, roi.height, 0, grain);
  floats expected;
  for (int i = 0; i < roi.width * roi.height; i++) {
    // Sizes from 2^-40 to 2^40 keep products and quotients between about 2^-80 and 2^80, clear of
    // overflow and denormals.
    const float first = ordinary(roll);
    const float second = -ordinary(roll);
    a.put(i % roi.width, i / roi.width, first);
    b.put(i % roi.width, i / roi.width, second);
    expected.push_back(function.rule(first, second));
  }
  ASSERT_EQ(function.call({a.data(), a.step(), b.data(), b.step(), roi, roi.width}), rukStsNoErr);
  for (int i = 0; i < roi.width * roi.height; i++) {
    ASSERT_LE(distance(a.at(i % roi.width, i / roi.width), expected[i]), function.tolerance);
  }
  ASSERT_TRUE(a.surroundings_are_untouched());
}

void check_all(const std::vector<example>& functions, int height) {
  dice roll;
  at_every_level([&](ruk_cpu_column) {
    for (size_t i = 0; i < functions.size(); i++) {
      // The examples have no names, so a failure is traced by its position in the list.
      SCOPED_TRACE("function " + std::to_string(i));
      // Widths 1, 4, 7 and so on up to 79 give short vectors as well as long ones with varying
      // remainders.
      for (int width = 1; width < 80; width += 3) check(roll, functions[i], {width, height});
    }
  });
}

TEST(kit_arith, float_vectors_follow_their_rules) {
  // Division by a constant is held to a multiplication by the rounded reciprocal, which can differ
  // from a / 3 in the last bit. ruk_div_32f takes the divisor first, hence b / a. Quotients, roots
  // and logarithms are the entries that get a tolerance.
  const std::vector<example> functions = {
      {[](operands o) { return ruk_add_c_32f(o.a, 3, o.a, o.len); },
       [](float a, float) { return a + 3; }},
      {[](operands o) { return ruk_sub_c_32f(o.a, 3, o.a, o.len); },
       [](float a, float) { return a - 3; }},
      {[](operands o) { return ruk_mul_c_32f(o.a, 3, o.a, o.len); },
       [](float a, float) { return a * 3; }},
      {[](operands o) { return ruk_div_c_32f(o.a, 3, o.a, o.len); },
       [](float a, float) { return a * (1.f / 3); }},
      {[](operands o) { return ruk_add_32f(o.a, o.b, o.a, o.len); },
       [](float a, float b) { return a + b; }},
      {[](operands o) { return ruk_mul_32f(o.a, o.b, o.a, o.len); },
       [](float a, float b) { return a * b; }},
      {[](operands o) { return ruk_abs_32f(o.b, o.a, o.len); }, [](float, float b) { return -b; }},
      {[](operands o) { return ruk_sqr_32f(o.b, o.a, o.len); },
       [](float, float b) { return b * b; }},
      {[](operands o) { return ruk_div_32f(o.a, o.b, o.a, o.len); },
       [](float a, float b) { return b / a; }, 2},
      {[](operands o) { return ruk_sqrt_32f(o.a, o.a, o.len); },
       [](float a, float) { return std::sqrt(a); }, 4},
      {[](operands o) { return ruk_ln_32f(o.a, o.a, o.len); },
       [](float a, float) { return std::log(a); }, 4},
  };
  check_all(functions, 1);
}

// A fused operation rounds once, while the other form rounds the product and then the sum. Since
// the example has no tolerance, the rule must look up the current level each time it runs.
float product_added(float a, float b) {
  return ruk_dispatch_index == ruk_cpu_avx2 ? std::fma(b, b, a) : b * b + a;
}

TEST(kit_arith, float_images_follow_their_rules) {
  // Each image has its own step, and most entries read b and write a. Again the divisor comes
  // first, so passing b and then a expects a / b.
  const std::vector<example> functions = {
      {[](operands o) { return ruk_add_c_32f_c1(o.b, o.bStep, 3, o.a, o.aStep, o.roi); },
       [](float, float b) { return b + 3; }},
      {[](operands o) { return ruk_mul_c_32f_c1(o.b, o.bStep, 3, o.a, o.aStep, o.roi); },
       [](float, float b) { return b * 3; }},
      {[](operands o) { return ruk_div_c_32f_c1(o.b, o.bStep, 3, o.a, o.aStep, o.roi); },
       [](float, float b) { return b * (1.f / 3); }},
      {[](operands o) { return ruk_sqr_32f_c1(o.b, o.bStep, o.a, o.aStep, o.roi); },
       [](float, float b) { return b * b; }},
      {[](operands o) { return ruk_mul_32f_c1(o.a, o.aStep, o.b, o.bStep, o.a, o.aStep, o.roi); },
       [](float a, float b) { return a * b; }},
      {[](operands o) { return ruk_div_32f_c1(o.b, o.bStep, o.a, o.aStep, o.a, o.aStep, o.roi); },
       [](float a, float b) { return a / b; }, 2},
      {[](operands o) {
         return ruk_add_product_32f_c1_ip(o.b, o.bStep, o.b, o.bStep, o.a, o.aStep, o.roi);
       },
       product_added},
  };
  check_all(functions, 3);
}

TEST(kit_arith, only_float_vectors_take_short_cuts) {
  using patterns = std::array<uint32_t, 2>;
  // Real arithmetic would betray itself on both: adding 0 turns -0 into +0, and any operation on
  // the signalling NaN sets its quiet bit, giving 0x7FC00001.
  constexpr patterns given = {0x80000000, 0x7F800001};  // -0 and a signalling NaN
  const auto src = std::bit_cast<std::array<float, 2>>(given);
  // Compares patterns instead of floats, because a NaN equals nothing and -0 equals 0. The
  // destination starts as ones, so an element left unwritten is noticed.
  const auto after = [&](auto function, float value) {
    std::array<float, 2> dst = {1, 1};
    function(src.data(), value, dst.data(), 2);
    return std::bit_cast<patterns>(dst);
  };
  // Gives an image function the signature of a vector one: a single row with steps of 8 bytes, the
  // size of two floats.
  const auto on_image = [](auto function) {
    return [=](const float* from, float value, float* to, int len) {
      function(from, 8, value, to, 8, {len, 1});
    };
  };
  at_every_level([&](ruk_cpu_column) {
    // Here and in the next two lines the constant changes no ordinary number, and the vector
    // functions hand over the source bits as they are.
    EXPECT_EQ(after(ruk_add_c_32f, 0), given);
    EXPECT_EQ(after(ruk_sub_c_32f, -0.f), given);
    EXPECT_EQ(after(ruk_mul_c_32f, 1), given);
    // A factor of zero, or a divisor whose reciprocal is zero, fills the vector with +0, whatever
    // the sign of the zero and even where the source is a NaN.
    EXPECT_EQ(after(ruk_mul_c_32f, -0.f), patterns{});
    EXPECT_EQ(after(ruk_div_c_32f, INFINITY), patterns{});
    // The image functions do calculate: -0 + 0 is +0, while -0 times the reciprocal 0 stays -0.
    // The NaN comes out quiet in both.
    EXPECT_EQ(after(on_image(ruk_add_c_32f_c1), 0), (patterns{0, 0x7FC00001}));
    EXPECT_EQ(after(on_image(ruk_div_c_32f_c1), INFINITY), (patterns{0x80000000, 0x7FC00001}));
  });
}

// Which elements of a vector a level computes exactly ('e') and which from an estimate ('.'). The
// vector starts one element after a multiple of 32 bytes, and has a 0 where the text has one.
using grouping = std::pair<ruk_cpu_column, std::string>;

// `call` works in place. Its estimate for `argument` is not the `exact` result.
template <class Call>
void expect_grouping(const std::string& expected, Call call, float argument, float exact) {
  alignas(32) float block[80];
  // One float past the boundary: vector[3] is then the first element on a multiple of 16 bytes and
  // vector[7] the first on a multiple of 32. The expected texts depend on this, and they must fit
  // in the remaining 79 elements.
  float* const vector = block + 1;
  for (size_t i = 0; i < expected.size(); i++) vector[i] = expected[i] == '0' ? 0 : argument;
  call(vector, int(expected.size()));
  std::string found = expected;
  for (size_t i = 0; i < found.size(); i++) {
    // Zeros are copied from the expected text and not judged. They are there for their effect on
    // their neighbours.
    if (found[i] != '0') found[i] = vector[i] == exact ? 'e' : '.';
  }
  EXPECT_EQ(found, expected);
}

// An argument for which the current level's estimate is wrong on this processor, if it estimates.
template <class Call, class Exact>
float hard_argument(Call call, Exact exact) {
  // Aligned and 32 long, so that the first element can fall into a whole group and not into a
  // remainder that is computed exactly.
  alignas(32) float results[32];
  for (float argument = 2; argument < 1000; argument++) {
    std::fill_n(results, 32, argument);
    call(results, 32);
    // Estimates differ between processors, so the argument has to be searched for. One whose
    // estimate happens to be right would look like an exact result.
    if (results[0] != exact(argument)) return argument;
  }
  // Enough for a level that computes exactly, where 'e' is expected throughout. If a level
  // expected to estimate got here, its dots would not be matched.
  return 2;
}

// It has all the bits of a float: the quotients of a short one would be refined to the exact ones.
constexpr float long_dividend = 0.7f;

void divide_long(float* divisors, int len) {
  // The first argument holds the divisors and also receives the quotients. The temporary dividends
  // live until the call is over.
  ruk_div_32f(divisors, floats(len, long_dividend).data(), divisors, len);
}

TEST(kit_arith, float_quotients_are_estimated_in_the_groups_of_their_level) {
  const grouping groupings[] = {
      {ruk_cpu_sse2, "eeeeeeeeeeeeeeeeeeeeeeeeee"},
      {ruk_cpu_sse3, ".0e........eeeeeee0....e0."},
      {ruk_cpu_sse41, "0..0eeeeeee........ee0e..."},
      {ruk_cpu_ssse3, "eee................eeeeeeeeeeeeeee0eeeeee"},
      {ruk_cpu_avx, "..0..........0............"},
      {ruk_cpu_avx2, "..0..........0............"},
  };
  at_every_level([&](ruk_cpu_column cpu) {
    // Searched anew at each level, since one level's estimate may be right where another's is
    // wrong.
    const float divisor = hard_argument(divide_long, [](float x) { return long_dividend / x; });
    for (const auto& [level, expected] : groupings) {
      if (level == cpu) expect_grouping(expected, divide_long, divisor, long_dividend / divisor);
    }
  });
}

TEST(kit_arith, float_roots_are_estimated_in_the_groups_of_their_level) {
  // A zero can turn its whole group exact. In the text for ruk_cpu_sse41 three elements lead up to
  // the 16-byte boundary, the next 16 are estimated, and the 16 after them are exact because the
  // last of them is 0; seven remain. A level may have several texts, as ruk_cpu_avx2 does, and
  // each is checked.
  const grouping groupings[] = {
      {ruk_cpu_sse2, "eeeeeeeeeeeeeeeeeeeeeeeeeeeeeeeeeeeeeeeeee"},
      {ruk_cpu_sse3, "eee................................eeeeeee"},
      {ruk_cpu_ssse3, "eee0eeeeeeeeeeeeeee................eeeeeee"},
      {ruk_cpu_sse41, "eee................eeeeeeeeeeeeeee0eeeeeee"},
      {ruk_cpu_avx, "eeeeeee................................eeeeeeeeeeeeeeeeeeee"},
      {ruk_cpu_avx2, ".......eeeeeeeeeeeeeee0..................."},
      {ruk_cpu_avx2, "0eeeeee................................e0e"},
  };
  const auto root = [](float* vector, int len) { ruk_sqrt_32f(vector, vector, len); };
  at_every_level([&](ruk_cpu_column cpu) {
    const float argument = hard_argument(root, [](float x) { return std::sqrt(x); });
    for (const auto& [level, expected] : groupings) {
      if (level == cpu) expect_grouping(expected, root, argument, std::sqrt(argument));
    }
  });
}

TEST(kit_arith, float_division_by_zero_follows_the_dividend) {
  // Indexed by the level, so the entries must stay in the order of ruk_cpu_column.
  constexpr uint32_t nan_of_level[] = {0xFFC00000, 0x7FC00000, 0x7FBFFFFF, 0x7FBFFFFF,
                                       0x7FC00000, 0x7FBFFFFF, 0x7FBFFFFF};
  // Read as two rows of four, 16 bytes apart. The first row holds the zero divisors, and the
  // second ends in a NaN.
  const floats divisors = {-0.f, 0, 0, 0, 1, 1, 1, NAN};
  const floats dividends = {5, -3, 0, NAN, 1, 1, 1, 1};
  at_every_level([&](ruk_cpu_column cpu) {
    floats dst(8);
    EXPECT_EQ(ruk_div_32f_c1(divisors.data(), 16, dividends.data(), 16, dst.data(), 16, {4, 2}),
              rukStsDivByZero);
    // 5 / -0 gives plus infinity: the sign of the zero is ignored and the dividend alone decides.
    EXPECT_EQ(dst[0], INFINITY);
    EXPECT_EQ(dst[1], -INFINITY);
    // Both 0 / 0 and NaN / 0 end in the same NaN, whose bits depend on the level.
    EXPECT_EQ(bits(dst[2]), nan_of_level[cpu]);
    EXPECT_EQ(bits(dst[3]), nan_of_level[cpu]);
    EXPECT_TRUE(std::isnan(dst[7]));
    // Just the second row, without zeros: a NaN as divisor brings no warning.
    EXPECT_EQ(ruk_div_32f(&divisors[4], &dividends[4], dst.data(), 4), rukStsNoErr);
    // Only these levels know that a tiny divisor has no estimate.
    if (cpu != ruk_cpu_sse2 && cpu != ruk_cpu_ssse3) return;
    // 1e-39 is a denormal whose reciprocal, 1e39, is beyond the largest float. Only a true
    // division gives x / x = 1 here.
    floats tiny(40, 1e-39f);
    ruk_div_32f(tiny.data(), tiny.data(), tiny.data(), 40);
    EXPECT_EQ(tiny, floats(40, 1));
  });
}

// The result for one argument, with its status.
using answer = std::pair<uint32_t, ruk_status>;

template <class Function>
answer answer_to(Function function, float argument) {
  // Works in place on a vector of one. The result is kept as bits so that NaNs can be compared.
  const ruk_status status = function(&argument, &argument, 1);
  return {bits(argument), status};
}

TEST(kit_arith, float_roots_of_special_values) {
  at_every_level([](ruk_cpu_column cpu) {
    const auto root = [](float argument) { return answer_to(ruk_sqrt_32f, argument); };
    // A negative number still gets a result, a NaN with its sign bit set, and the status comes as
    // a warning beside it.
    const answer refused = {0xFFC00000, rukStsSqrtNegArg};
    EXPECT_EQ(root(-1), refused);
    // A denormal is not treated as zero: the negative one is refused like -1, and 2^-140 below has
    // the exact root 2^-70.
    EXPECT_EQ(root(-0x1p-140f), refused);
    EXPECT_EQ(root(-0.f), answer(bits(-0.f), rukStsNoErr));
    EXPECT_EQ(root(0x1p-140f), answer(bits(0x1p-70f), rukStsNoErr));
    EXPECT_EQ(root(INFINITY), answer(bits(INFINITY), rukStsNoErr));
    // This argument is a quiet NaN with its sign bit set. ruk_cpu_sse2 takes it for a negative
    // number. The others keep its payload, though ruk_cpu_avx warns all the same.
    const answer passed = {0xFFC00123, cpu == ruk_cpu_avx ? rukStsSqrtNegArg : rukStsNoErr};
    EXPECT_EQ(root(with_bits(0xFFC00123)), cpu == ruk_cpu_sse2 ? refused : passed);
  });
}

TEST(kit_arith, logarithms_of_special_values) {
  // The first NaN pattern is a signalling one, which comes back with its quiet bit set and without
  // a warning. -0 counts as zero, not as negative.
  const std::pair<float, answer> known[] = {
      {1, {0, rukStsNoErr}},
      {2, {0x3F317218, rukStsNoErr}},
      {0x1p-149f, {bits(-103.2789306640625f), rukStsNoErr}},
      {FLT_MIN, {bits(-87.3365478515625f), rukStsNoErr}},
      {FLT_MAX, {bits(88.72283935546875f), rukStsNoErr}},
      {INFINITY, {bits(INFINITY), rukStsNoErr}},
      {with_bits(0xFF800123), {0xFFC00123, rukStsNoErr}},
      {-0.f, {bits(-INFINITY), rukStsLnZeroArg}},
      {-INFINITY, {0xFFC00000, rukStsLnNegArg}},
  };
  at_every_level([&](ruk_cpu_column cpu) {
    for (const auto& [argument, expected] : known) {
      EXPECT_EQ(answer_to(ruk_ln_32f, argument), expected) << argument;
    }
    const bool baseline = cpu == ruk_cpu_sse2;
    EXPECT_EQ(answer_to(ruk_ln_32f, with_bits(0xFFC00123)).first,
              baseline ? 0x7FC00000 : 0xFFC00123);
    // Both warnings apply, but one status can be returned: the baseline keeps the first, from -1,
    // and the others report the last, from 0.
    floats both = {-1, 0, 1};
    EXPECT_EQ(ruk_ln_32f(both.data(), both.data(), 3), baseline ? rukStsLnNegArg : rukStsLnZeroArg);
  });
}

TEST(kit_arith, last_bits_tell_the_logarithms_of_the_levels_apart) {
  // Each argument singles out one column: the first by_library, the second fused, the third
  // by_polynomial. Together they separate all four ways of computing, so a level that used the
  // wrong one would fail in at least one row.
  const struct {
    float argument;
    uint32_t by_library, by_table, by_polynomial, fused;
  } logarithms[] = {
      {159 / 1024.f, 0xBFEE689D, 0xBFEE689E, 0xBFEE689E, 0xBFEE689E},
      {171 / 1024.f, 0xBFE51870, 0xBFE51870, 0xBFE51870, 0xBFE5186F},
      {189 / 1024.f, 0xBFD848E7, 0xBFD848E7, 0xBFD848E6, 0xBFD848E7},
  };
  at_every_level([&](ruk_cpu_column cpu) {
    for (const auto& l : logarithms) {
      const uint32_t expected = cpu == ruk_cpu_sse2   ? l.by_library
                                : cpu == ruk_cpu_sse3 ? l.by_table
                                : cpu == ruk_cpu_avx2 ? l.fused
                                                      : l.by_polynomial;
      EXPECT_EQ(answer_to(ruk_ln_32f, l.argument).first, expected) << l.argument;
    }
  });
}

TEST(kit_arith, float_squares_round_their_steps_down_below_avx) {
  // The source step is 6 bytes. Below ruk_cpu_avx it becomes 4, so the second row reads the 2 and
  // stores 4. From there on it is used as given: the upper half of the 2 and the lower half of the
  // 0 form a denormal whose square is 0.
  const floats src = {3, 2, 0};  // from its seventh byte on it reads as a denormal
  at_every_level([&](ruk_cpu_column cpu) {
    floats dst(2);
    ruk_sqr_32f_c1(src.data(), 6, dst.data(), 4, {1, 2});
    EXPECT_EQ(dst, (floats{9, cpu < ruk_cpu_avx ? 4.f : 0.f}));
  });
}

TEST(kit_arith, roots_and_logarithms_keep_their_exceptions_from_the_caller) {
  constexpr uint32_t masked = _MM_MASK_MASK;
  // With these two unmasked, an exception that escaped from the function would stop the test with
  // a signal.
  constexpr uint32_t trapping = masked & ~(_MM_MASK_INVALID | _MM_MASK_DIV_ZERO);
  // The control word after a call that began with the given one.
  const auto after = [](auto function, uint32_t word) {
    // -1 and the signalling NaN are invalid operands, and the logarithm of 0 is a division by
    // zero.
    float arguments[] = {-1, 0, with_bits(0x7F800001)};
    const uint32_t own = _mm_getcsr();
    _mm_setcsr(word);
    function(arguments, arguments, 3);
    word = _mm_getcsr();
    // Restored before anything else runs, or the test framework would go on with traps enabled.
    // The function's word has to be read first.
    _mm_setcsr(own);
    return word;
  };
  at_every_level([&](ruk_cpu_column cpu) {
    if (cpu == ruk_cpu_sse2) return;
    EXPECT_EQ(after(ruk_sqrt_32f, trapping), trapping);
    // A flag that was raised before the call must survive it, as the overflow flag does in the
    // next line.
    EXPECT_EQ(after(ruk_sqrt_32f, masked | _MM_EXCEPT_DIV_ZERO), masked | _MM_EXCEPT_DIV_ZERO);
    EXPECT_EQ(after(ruk_ln_32f, trapping | _MM_EXCEPT_OVERFLOW), trapping | _MM_EXCEPT_OVERFLOW);
    // Entered with every flag raised and all exceptions masked, the logarithm leaves just the
    // inexact flag.
    EXPECT_EQ(after(ruk_ln_32f, masked | _MM_EXCEPT_MASK), masked | _MM_EXCEPT_INEXACT);
  });
}

TEST(kit_arith, numbers_in_a_mixture_give_what_they_give_alone) {
  dice roll;
  at_every_level([&](ruk_cpu_column cpu) {
    // Takes its expectations from calls of length one, so it tests that neighbours in a block do
    // not influence each other, whatever the right values are.
    const auto check_mixture = [&](auto function, const floats& numbers) {
      for (int length : {128, 7}) {  // whole blocks, and less than one
        test_image<float> mixture(roll, length, 1);
        floats expected;
        ruk_status status = rukStsNoErr;
        for (int i = 0; i < length; i++) {
          const float number = numbers[roll.between(0, int(numbers.size()) - 1)];
          mixture.put(i, 0, number);
          const answer alone = answer_to(function, number);
          expected.push_back(with_bits(alone.first));
          const bool counts = cpu != ruk_cpu_sse2 || !status;  // the last warning, or the first
          if (alone.second && counts) status = alone.second;
        }
        // The single calls may have raised flags of their own. Clearing them here lets the check
        // below speak for the long call alone.
        std::feclearexcept(FE_ALL_EXCEPT);
        EXPECT_EQ(function(mixture.data(), mixture.data(), length), status);
        EXPECT_FALSE(std::fetestexcept(FE_INVALID | FE_DIVBYZERO));
        for (int i = 0; i < length; i++) {
          // The bits may differ slightly, since a number computed exactly on its own may be
          // estimated within a block.
          EXPECT_LE(distance(mixture.at(i, 0), expected[i]), 4) << expected[i];
        }
      }
    };
    // The chosen numbers serve as divisors of 3, so the zeros among them bring the warning.
    const auto divide_3 = [](const float* src, float* dst, int len) {
      return ruk_div_32f(src, floats(len, 3).data(), dst, len);
    };
    check_mixture(divide_3, {0, -0.f, -1, 0.3f, 5});
    check_mixture(ruk_sqrt_32f, {0, -0.f, -1, 0.3f, 5, 0x1p-140f});
    check_mixture(ruk_ln_32f, {0, -0.f, -1, 0.3f, 5, 0x1p-140f});
  });
}

TEST(kit_arith, sorts_numbers_and_puts_nans_last) {
  dice roll;
  for (int i = 0; i < 600; i++) {
    // The first 550 vectors have at most 40 elements, and the last 50 can have up to 3000.
    floats expected(roll.between(1, i < 550 ? 40 : 3000));
    // A small spread forces duplicates: with 1, the only values are -1, 0 and 1. All are whole
    // numbers that a float holds exactly.
    const int spread = 1 << roll.between(0, 12);
    for (float& x : expected) x = roll.between(-spread, spread);
    floats found = expected;
    // A draw of 0 or less adds none, so four in nine vectors on average are free of NaNs.
    for (int nans = roll.between(-3, 5); nans > 0; nans--) {
      found.insert(found.begin() + roll.between(0, found.size()), NAN);
    }
    // Sorted without the NaNs, whose comparisons would break the ordering std::sort relies on.
    std::sort(expected.begin(), expected.end());
    ASSERT_EQ(ruk_sort_ascend_32f_ip(found.data(), found.size()), rukStsNoErr);
    ASSERT_TRUE(std::equal(expected.begin(), expected.end(), found.begin()));
    // As the length is unchanged, finding NaNs in all remaining places shows that none was lost or
    // left among the numbers.
    for (size_t k = expected.size(); k < found.size(); k++) ASSERT_TRUE(std::isnan(found[k]));
  }
}

}  // namespace
