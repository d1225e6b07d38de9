// The plane resizers against one whole call of the kit.
#include "util/resize_plane.h"

#include "library_test.h"

namespace {

// Makes the expected result: one kit call over the whole source, into a buffer with no padding
// between rows, so that it can be compared with samples_of directly.
template <class T>
std::vector<T> resized_at_once(plane<const T> src, ruk_size to, ruk_interpolation interpolation,
                               int border) {
  const ruk_size from = src.size();
  int spec_size = 0, init_size = 0, buffer_size = 0;
  ruk_resize_get_size_8u(from, to, interpolation, 0, &spec_size, &init_size);
  std::vector<uint8_t> spec(spec_size), init(init_size);
  std::vector<T> dst(to.width * to.height);
  // The two functions differ in type, so the choice between them is made at compile time:
  // sizeof(T) - 1 is 0 for uint8_t and 1 for uint16_t. Arguments that only some kinds of resize
  // take go into rest.
  const auto run = [&](auto narrow, auto wide, auto... rest) {
    // The size of the work buffer is read from spec, so an init must have filled it before run is
    // called.
    ruk_resize_get_buffer_size(spec.data(), to, 1, &buffer_size);
    std::get<sizeof(T) - 1>(std::pair(narrow, wide))(
        src.data, src.step, dst.data(), to.width * sizeof(T), {0, 0}, to, rest..., spec.data(),
        std::vector<uint8_t>(buffer_size).data());
  };
  if (interpolation == ruk_interp_nearest) {
    ruk_resize_nearest_init_8u(from, to, spec.data());
    run(ruk_resize_nearest_8u_c1, ruk_resize_nearest_16u_c1);
  } else if (interpolation == ruk_interp_linear) {
    (sizeof(T) == 1 ? ruk_resize_linear_init_8u : ruk_resize_linear_init_16u)(from, to,
                                                                              spec.data());
    run(ruk_resize_linear_8u_c1, ruk_resize_linear_16u_c1, border, nullptr);
  } else if (interpolation == ruk_interp_cubic_bc) {
    // With 0 and 0.5 for B and C this is the Catmull-Rom cubic.
    ruk_resize_cubic_init_8u(from, to, 0, 0.5f, spec.data(), init.data());
    run(ruk_resize_cubic_8u_c1, ruk_resize_cubic_16u_c1, border, nullptr);
  } else if (interpolation == ruk_interp_super) {
    ruk_resize_super_init_8u(from, to, spec.data());
    run(ruk_resize_super_8u_c1, ruk_resize_super_16u_c1);
  } else {
    ruk_resize_lanczos_init_8u(from, to, 3, spec.data(), init.data());
    run(ruk_resize_lanczos_8u_c1, ruk_resize_lanczos_16u_c1, border, nullptr);
  }
  return dst;
}

template <class T>
void bands_equal_one_call() {
  const struct {
    ruk_size from, to;
    ruk_border_type border;
  } cases[] = {
      {{31, 17}, {13, 9}, ruk_border_repl},
      {{1003, 801}, {251, 333}, ruk_border_repl},
      {{1003, 801}, {90, 2}, ruk_border_in_mem},
      {{2700, 204}, {75, 186}, ruk_border_repl},  // 93 * (204 / 186.0) falls short of 102
      {{9, 6}, {701, 803}, ruk_border_repl},
  };
  dice roll;
  // Leaves 3 samples on each side of the largest source, as 2700 + 6 = 2706 and 801 + 6 = 807.
  // With ruk_border_in_mem the samples past the edges of src are read, so they must exist.
  const test_plane<T> memory(roll, 2706, 807);
  for (const auto& it : cases) {
    const plane<T> src = memory.region(3, 3, it.from.width, it.from.height);
    const test_plane<T> dst(roll, it.to.width, it.to.height);
    for (ruk_interpolation interpolation : {ruk_interp_nearest, ruk_interp_linear, ruk_interp_super,
                                            ruk_interp_cubic_bc, ruk_interp_lanczos}) {
      // Super sampling only shrinks. Just the last case grows, and it does so both ways, so the
      // width alone decides.
      if (interpolation == ruk_interp_super && dst.width > src.width) continue;
      with_both_builds([&] {
        // A failed ASSERT leaves only this lambda, so the remaining cases still run.
        ASSERT_EQ(qz_lx_resize_plane(src, dst, interpolation, it.border), rukStsNoErr);
        EXPECT_TRUE(samples_of(dst) == resized_at_once<T>(src, it.to, interpolation, it.border))
            << "interpolation " << interpolation << " to " << dst.width << " x " << dst.height;
      });
    }
  }
}

TEST(resize_plane, in_bands_equals_one_call_8u) { bands_equal_one_call<uint8_t>(); }
TEST(resize_plane, in_bands_equals_one_call_16u) { bands_equal_one_call<uint16_t>(); }

TEST(resize_plane, fails_with_the_status_of_the_kit) {
  dice roll;
  const test_plane src(roll, 5, 5), dst(roll, 8, 8);
  // Each call checks both entries: the 8u one returns 1 whatever the failure, the other gives the
  // status itself.
  const auto resize = [&](plane<uint8_t> to, ruk_interpolation interpolation,
                          ruk_border_type border = ruk_border_repl) {
    EXPECT_EQ(qz_lx_resize_plane_8u(src, to, interpolation, border), 1);
    return qz_lx_resize_plane(src, to, interpolation, border);
  };
  EXPECT_EQ(resize(dst.band(0, 0), ruk_interp_nearest), rukStsNoOperation);
  EXPECT_EQ(resize(dst, ruk_interp_cubic), rukStsInterpolationErr);
  EXPECT_EQ(resize(dst, ruk_interp_super), rukStsSizeErr);
  EXPECT_EQ(resize(dst, ruk_interp_lanczos), rukStsSizeErr);
  EXPECT_EQ(resize(dst, ruk_interp_linear, ruk_border_const), rukStsNotSupportedModeErr);
  EXPECT_EQ(resize({nullptr, 1024, 1024, 1024}, ruk_interp_linear), rukStsNullPtrErr);
  // This lives to the end of the test, so checks that need memory belong above it.
  const without_memory none;
  EXPECT_EQ(resize(dst, ruk_interp_linear), rukStsNoMemErr);
}

}  // namespace
