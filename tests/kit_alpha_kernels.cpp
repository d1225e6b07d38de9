// The alpha kernels. Those that compose are held to the public function.
#include <array>

#include "kit/stat/alpha_kernels.h"
#include "kit_test.h"

namespace {

KERNEL_TEST(kit_alpha, kernels_premultiply) {
  // Covers every pair of colour and alpha, with the colour running fastest.
  std::vector<uint8_t> colours, alphas, products(256 * 256);
  for (int i = 0; i < 256 * 256; i++) {
    colours.push_back(i % 256);
    alphas.push_back(i / 256);
  }
  ruk_alpha_premul_8u_plane_kernel(colours.data(), alphas.data(), products.data(), 256 * 256);
  for (int i = 0; i < 256 * 256; i++) ASSERT_EQ(products[i], colours[i] * alphas[i] / 255);

  using pixels = std::array<uint8_t, 8>;
  const pixels source = {255, 128, 1, 128, 1, 2, 3, 254};
  pixels by_own = source;
  pixels by_one = source;
  pixels of_one_channel = source;
  // The three kernels work in place and treat the fourth sample differently. The first scales by
  // the alpha of the pixel and keeps it, the second stores the constant 128 there, and the third
  // takes it for one more colour, so that 254 becomes 127. The third also counts samples, 8 of
  // them, where the others count 2 pixels.
  ruk_alpha_premul_8u_ac4_kernel(by_own.data(), by_own.data(), 2);
  ruk_alpha_premul_c_8u_c4_kernel(by_one.data(), by_one.data(), 128, 2);
  ruk_alpha_premul_c_8u_c1_kernel(of_one_channel.data(), of_one_channel.data(), 128, 8);
  EXPECT_EQ(by_own, (pixels{128, 64, 0, 128, 0, 1, 2, 254}));
  EXPECT_EQ(by_one, (pixels{128, 64, 0, 128, 0, 1, 1, 128}));
  EXPECT_EQ(of_one_channel, (pixels{128, 64, 0, 64, 0, 1, 1, 127}));
}

// The kernels of one type, and what the public function makes of a single colour or alpha.
struct operation {
  ruk_alpha_type type;
  comp_kernel* pixels;
  comp_c_kernel* pixels_c;
  comp_plane_kernel* plane;
  comp_alpha_kernel* alphas;

  int colour(int premul, uint8_t colour1, uint8_t alpha1, uint8_t colour2, uint8_t alpha2) const {
    // The premultiplied forms follow the plain ones in the same order, so adding the first of them
    // moves a type to its counterpart. Any premul other than 1 gives the plain form.
    const int form = premul == 1 ? type + ruk_alpha_over_premul : type;
    uint8_t result = 0;
    ruk_alpha_comp_c_8u_c1(&colour1, 1, alpha1, &colour2, 1, alpha2, &result, 1, {1, 1},
                           ruk_alpha_type(form));
    return result;
  }
  int alpha(uint8_t alpha1, uint8_t alpha2) const {
    // The alpha of a result follows the premultiplied rule with the alphas in place of the
    // colours. Atop is the exception, as its rule adds up to alpha2 but for the two divisions: for
    // 128 and 128 it would give 64 + 63 = 127.
    return type == ruk_alpha_atop ? alpha2 : colour(1, alpha1, alpha1, alpha2, alpha2);
  }
};

#define KERNELS(name)                                                                     \
  operation {                                                                             \
    ruk_alpha_##name, ruk_alpha_comp_##name##_8u_c4_kernel,                               \
        ruk_alpha_comp_c_##name##_8u_ac4_kernel, ruk_alpha_comp_##name##_8u_plane_kernel, \
        ruk_alpha_result_##name##_8u_kernel                                               \
  }

KERNEL_TEST(kit_alpha, kernels_compose_as_the_function_does) {
  dice roll;
  for (const operation& by :
       {KERNELS(over), KERNELS(in), KERNELS(out), KERNELS(atop), KERNELS(xor), KERNELS(plus)}) {
    // As 3 and 5 share no factor, 90 rounds take each of the 15 pairs of premul and destination
    // six times. The number of pixels may be 0, and then nothing may be written.
    for (int i = 0; i < 90; i++) {
      const int premul = i % 3;
      SCOPED_TRACE(testing::Message() << "type " << by.type << ", premul " << premul);
      const int pixels = roll.between(0, 20);
      const int length = 4 * pixels;
      // Two sources, each followed by its alphas, and one more row. Any is the destination.
      std::vector<test_image<uint8_t>> rows;
      for (int n = 0; n < 5; n++) rows.emplace_back(roll, length, 1);
      const int to = i % 5;
      const auto at = [&](int row, int x) { return rows[row].at(x, 0); };
      // Runs a kernel on a copy of the rows and compares the destination with what is expected.
      // The expected values are read through at() from the rows as they were, so the check also
      // holds when the destination is one of the sources.
      const auto check = [&](auto kernel, auto expected) {
        auto changed = rows;
        uint8_t* row[5];
        for (int n = 0; n < 5; n++) row[n] = changed[n].data();
        kernel(row);
        for (int x = 0; x < length; x++) ASSERT_EQ(changed[to].at(x, 0), expected(x));
        ASSERT_TRUE(changed[to].surroundings_are_untouched());
      };

      check([&](auto row) { by.plane(row[0], row[1], row[2], row[3], row[to], length, premul); },
            [&](int x) { return by.colour(premul, at(0, x), at(1, x), at(2, x), at(3, x)); });
      check([&](auto row) { by.alphas(row[1], row[3], row[to], length); },
            [&](int x) { return by.alpha(at(1, x), at(3, x)); });
      check([&](auto row) { by.pixels(row[0], row[2], row[to], pixels, premul); },
            [&](int x) {
              // Setting the two low bits of x leads to the alpha of its pixel: 4, 5, 6 and 7 all
              // give 7.
              const int alpha1 = at(0, x | 3);
              const int alpha2 = at(2, x | 3);
              return x % 4 == 3 ? by.alpha(alpha1, alpha2)
                                : by.colour(premul, at(0, x), alpha1, at(2, x), alpha2);
            });
      const int alpha1 = roll.between(0, 255);
      const int alpha2 = roll.between(0, 255);
      check([&](auto row) { by.pixels_c(row[0], alpha1, row[2], alpha2, row[to], pixels, premul); },
            [&](int x) {
              // With constant alphas the fourth sample of the destination must stay as it was,
              // whichever row the destination is.
              return x % 4 == 3 ? at(to, x) : by.colour(premul, at(0, x), alpha1, at(2, x), alpha2);
            });
    }
  }
}

KERNEL_TEST(kit_alpha, kernels_read_only_what_has_a_part) {
  const uint8_t first[] = {200, 100, 50, 7};
  const uint8_t alpha1 = 100;
  const uint8_t second = 10;
  const uint8_t alpha2 = 51;
  // Starts as zeros, and each call writes its own part. The last call fills three colours from
  // dst[5] on and leaves the 0 in dst[8], since this kernel does not store an alpha.
  std::array<uint8_t, 9> dst = {};
  // Where a null is passed the rule has no use for that operand: over in its premultiplied form
  // needs no alpha2, as 200 + 10 * 155 / 255 = 206. In the same way, in needs nothing of the
  // second source but its alpha: 200 * 51 / 255 = 40.
  ruk_alpha_comp_over_8u_plane_kernel(first, &alpha1, &second, nullptr, &dst[0], 1, 1);
  ruk_alpha_comp_plus_8u_plane_kernel(first, nullptr, &second, nullptr, &dst[1], 1, 1);
  ruk_alpha_comp_in_8u_plane_kernel(first, nullptr, nullptr, &alpha2, &dst[2], 1, 1);
  ruk_alpha_comp_out_8u_plane_kernel(first, &alpha1, nullptr, &alpha2, &dst[3], 1, 0);
  ruk_alpha_result_atop_8u_kernel(nullptr, &alpha2, &dst[4], 1);
  ruk_alpha_comp_c_in_8u_ac4_kernel(first, alpha1, nullptr, alpha2, &dst[5], 1, 1);
  EXPECT_EQ(dst, (std::array<uint8_t, 9>{206, 210, 40, 62, 51, 40, 20, 10, 0}));
}

}  // namespace
