// The twelve types of alpha composition.
#include <algorithm>

#include "kit_test.h"

namespace {

// The expected result for one sample. The rows stand in the order of the type numbers, the last
// six being the forms for premultiplied colours. Each product is divided by 255 and cut off before
// the next one, so regrouping the factors can change a result by one.
int composed(int type, int s1, int a1, int s2, int a2) {
  const auto m = [](int x, int y) { return x * y / 255; };
  const int results[] = {
      m(s1, a1) + m(255 - a1, m(s2, a2)),
      m(m(s1, a1), a2),
      m(m(s1, a1), 255 - a2),
      m(m(s1, a1), a2) + m(255 - a1, m(s2, a2)),
      m(m(s1, a1), 255 - a2) + m(255 - a1, m(s2, a2)),
      m(s1, a1) + m(s2, a2),
      s1 + m(s2, 255 - a1),
      m(s1, a2),
      m(s1, 255 - a2),
      m(s1, a2) + m(s2, 255 - a1),
      m(s1, 255 - a2) + m(s2, 255 - a1),
      s1 + s2,
  };
  return std::min(results[type], 255);
}

TEST(kit_alpha, composes_by_every_operator) {
  for (int type = ruk_alpha_over; type <= ruk_alpha_plus_premul; type++) {
    for (auto alphas : {std::pair(128, 64), {3, 255}, {255, 201}}) {
      SCOPED_TRACE(testing::Message() << "type " << type << ", first alpha " << alphas.first);
      const auto compose = [=](auto src1, int src1Step, auto src2, int src2Step, auto... rest) {
        return ruk_alpha_comp_c_8u_c1(src1, src1Step, alphas.first, src2, src2Step, alphas.second,
                                      rest..., ruk_alpha_type(type));
      };
      combines_every_pixel<uint8_t>(compose, [=](int s1, int s2) {
        return composed(type, s1, alphas.first, s2, alphas.second);
      });
    }
  }
}

TEST(kit_alpha, checks_all_but_the_steps) {
  const uint8_t src[] = {100, 200};
  uint8_t dst[2] = {};
  const auto compose = [&](const uint8_t* src2, int height, int type) {
    // Starts at the second sample and steps back, so the rows read 200 and then 100. The step of 0
    // gives the second source the same sample in both rows.
    return ruk_alpha_comp_c_8u_c1(src + 1, -1, 128, src2, 0, 64, dst, 1, {1, height},
                                  ruk_alpha_type(type));
  };
  // These calls have two faults at once and so fix the order of the checks: pointers, then size,
  // then type.
  EXPECT_EQ(compose(nullptr, 0, ruk_alpha_in), rukStsNullPtrErr);
  EXPECT_EQ(compose(src, 0, 12), rukStsSizeErr);
  EXPECT_EQ(compose(src, 2, 12), rukStsAlphaTypeErr);
  EXPECT_EQ(compose(src, 2, -1), rukStsAlphaTypeErr);
  EXPECT_EQ(compose(src, 2, ruk_alpha_over), rukStsNoErr);
  // 200 * 128 / 255 = 100 and 100 * 64 / 255 = 25, of which 25 * 127 / 255 = 12 remains: 112. The
  // next row has 50 + 12.
  EXPECT_EQ(dst[0], 112);
  EXPECT_EQ(dst[1], 62);
}

}  // namespace
