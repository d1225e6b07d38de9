// A host's whole life on every target, with each of its allocations failing in turn.
#include "any_target.h"
#include "library_test.h"
#include "measures.h"

static void PrintTo(failing_allocation::kind failing, std::ostream* out) {
  constexpr const char* names[] = {"of_the_kit", "of_any_kind", "all_from_then_on"};
  *out << names[failing];
}

namespace {

// Whether every block of luma and of chroma is about as light as in one of two good pictures, or
// lies between them. A stage that had no memory may have been left out.
bool is_whole(const picture& image, const picture& composed, const picture& plain) {
  constexpr int side = 8, tolerance = 24;
  for (int y = 0; y + side <= image.height * 3 / 2; y += side / 2) {
    for (int x = 0; x + side <= image.width; x += side) {
      const auto of = [&](const picture& it) { return brightness(it, {x, y, side, side}); };
      const auto [least, most] = std::minmax({of(composed), of(plain)});
      if (of(image) < least - tolerance || of(image) > most + tolerance) return false;
    }
  }
  return true;
}

class no_memory : public testing::TestWithParam<std::tuple<target, failing_allocation::kind>> {
 protected:
  void expect_a_true_status(qz_lx_err status, const ull_call& call) const;

  const target where = std::get<0>(GetParam());
  const failing_allocation::kind failing = std::get<1>(GetParam());
  const ull_call drawn = small_burst_for(where);
  const outputs whole = outputs_of(where, drawn);
};
INSTANTIATE_TEST_SUITE_P(, no_memory,
                         testing::Combine(testing::ValuesIn(targets),
                                          testing::Values(failing_allocation::of_any_kind,
                                                          failing_allocation::all_from_then_on)));
// HDR version 1 can do without a worker, but needs every block of the kit.
INSTANTIATE_TEST_SUITE_P(kit, no_memory,
                         testing::Values(std::tuple(targets[0], failing_allocation::of_the_kit)));

void no_memory::expect_a_true_status(qz_lx_err status, const ull_call& call) const {
  const picture& plain = drawn.inputs[where.is_hdr];
  const picture& plain_pv = drawn.input_pvs[where.is_hdr];
  if (status == QZ_LX_ERR_NONE) {
    EXPECT_TRUE(is_whole(call.output, whole.first, plain));
    EXPECT_TRUE(is_whole(call.output_pv, whole.second, plain_pv));
    EXPECT_GT(correlation(call.output, plain, {0, 0, plain.width, plain.height}), 0.9);
  } else if (where.is_hdr && where.id == QZ_LX_TARGET_HOST) {
    EXPECT_EQ(status, QZ_LX_ERR_INTERNAL);
    // Where only the post-view could not be scaled, it is that of the dark frame.
    EXPECT_TRUE(call.output == plain ||
                (call.output == whole.first && call.output_pv == drawn.input_pvs[0]));
  } else if (where.id == QZ_LX_TARGET_V2_REF) {
    EXPECT_TRUE(call.output == plain && call.output_pv == plain_pv);
  } else {
    EXPECT_FALSE(where.is_hdr) << status;
  }
}

TEST_P(no_memory, leaves_a_true_status_and_a_library_that_works) {
  // The later allocations of ULL repeat from tile to tile, and bring no new race.
  const bool skips = under_thread_sanitizer && !where.is_hdr;
  for (int index = 0; !HasFailure(); index += 1 + skips * index / 32) {
    SCOPED_TRACE(testing::Message() << "allocation " << index);
    platform::set_worker_count(1);  // which has then still to be started
    std::optional<failing_allocation> failure(std::in_place, index, failing);
    any_host host;
    if (!host.context) continue;
    const qz_lx_err made = host.make_instance(where, drawn);
    ASSERT_EQ(made == QZ_LX_ERR_NONE, host.has_instance());
    if (host.has_instance()) {
      ull_call call = drawn;
      const qz_lx_err status = host.compose(call);
      expect_a_true_status(status, call);
      if (failing == failing_allocation::of_the_kit) {
        EXPECT_EQ(status != QZ_LX_ERR_NONE, failure->happened());
      }
    }
    if (!failure->happened()) break;

    failure.reset();
    if (!host.has_instance()) host.make_instance(where, drawn);
    EXPECT_TRUE(host.outputs_of(drawn) == whole);
    take_host_lines();
  }
}

}  // namespace
