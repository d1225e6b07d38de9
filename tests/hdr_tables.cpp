// The tone curves and the luma weights.
#include "hdr/luma_weights.h"
#include "hdr/tone_lut.h"
#include "library_test.h"

namespace {

// Compares tables of the tone curves and the luma weights with exact numbers at chosen indexes.
// The helper takes pairs of index and value, and a mismatch names its index without stopping the
// rest. Tables of a host go through build_tone_luts, while test_log collects the messages until
// take empties it.
void holds(const auto& table, std::vector<std::pair<int, int>> entries) {
  for (const auto& [x, y] : entries) EXPECT_EQ(table[x], y) << "at " << x;
}

TEST(tone_lut, built_in_curves) {
  const forward_lut forward = qz_lx_lut_gamma_bt709();
  holds(forward, {{4, 5}, {18, 20}, {19, 21}, {100, 73}, {512, 181}, {1022, 255}});
  holds(qz_lx_lut_inverse_gamma_bt709(), {{10, 9}, {20, 18}, {128, 266}, {200, 626}, {255, 1016}});
  // Inverting the forward table gives 267 at 128, the built-in inverse 266, so neither can stand
  // in for the other.
  holds(qz_lx_lut_invert(forward),
        {{0, 0}, {23, 20}, {128, 267}, {200, 628}, {254, 1011}, {255, 1023}});
  // The scale grows with the index: 8192 is 32768 / 4, 13107 is 65536 / 5 and 14564 is 131072 / 9,
  // rounded.
  holds(qz_lx_hdr_reciprocal_lut(),
        {{0, 16383}, {1, 16383}, {4, 8192}, {5, 13107}, {9, 14564}, {17, 15420}, {1023, 256}});
}

TEST(tone_lut, of_the_host_is_taken_as_it_is) {
  test_log log;
  std::vector<uint16_t> table(1024);
  for (int i = 0; i < 1024; i++) table[i] = i / 2;
  const tone_luts halved = build_tone_luts(table.data(), 1024, {"M", "f"});
  holds(halved.forward, {{1023, 511}});
  // Codes 0 and 1 both map to 0, and the inverse takes the last of such equals.
  holds(halved.inverse, {{0, 1}, {255, 511}});

  for (int i = 0; i < 1024; i++) table[i] = 10 * i;  // a code between two gets the nearer one
  holds(build_tone_luts(table.data(), 1024, {"M", "f"}).inverse, {{14, 1}, {16, 2}, {255, 25}});

  for (int i = 0; i < 1024; i++) table[i] = i / 8;
  // The count may exceed the 1024 entries that exist. Codes 1008 to 1015 give 126, and 128, above
  // the highest value 127, gets the last code.
  holds(build_tone_luts(table.data(), 2000, {"M", "f"}).inverse, {{126, 1015}, {128, 1023}});
  EXPECT_EQ(log.take(), lines{});
}

TEST(tone_lut, a_missing_short_or_unfilled_table_counts_as_none) {
  test_log log;
  // Reading this address would crash, so a short count must be refused before the table is
  // touched.
  const auto wild = reinterpret_cast<const uint16_t*>(16);
  const uint16_t zeros[1024] = {};
  for (const auto& [table, count] : {std::pair{wild, 1023}, {nullptr, 1024}, {zeros, 1024}}) {
    EXPECT_EQ(build_tone_luts(table, count, {"M", "f"}).inverse[128], 266);
    const lines said = log.take();
    ASSERT_EQ(said.size(), 1u);
    EXPECT_TRUE(
        said[0].starts_with("[M:f:] " + std::string(29, ' ') + "f: Using default gamma!!!"));
  }
}

TEST(luma_weights, follow_the_knees) {
  qz_lx_luma_weights weights;
  ASSERT_EQ(qz_lx_weights_init(weights, 3, {}), QZ_LX_ALGO_OK);
  // The weight rises linearly from 88 to 128: at 98 it is a quarter of 8192.
  holds(weights.tables[0], {{88, 0}, {98, 2048}, {128, 8191}});
  holds(weights.tables[1], {{0, 3277}, {48, 3277}, {72, 5734}, {96, 8191}});

  ASSERT_EQ(qz_lx_weights_init(weights, 3, {0, 0.5f, 48, 96, 511, 600}), QZ_LX_ALGO_OK);
  holds(weights.tables[0], {{255, 0}});
  holds(weights.tables[1], {{0, 8191}});

  EXPECT_EQ(middle_weight(0, 8191), 8190);
  EXPECT_EQ(middle_weight(0, 4096), 4096);
  for (int count : {1, 2, 4}) {
    EXPECT_EQ(qz_lx_weights_init(weights, count, {}), QZ_LX_ALGO_BAD_ARGUMENT);
  }
}

}  // namespace
