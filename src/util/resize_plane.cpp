// The kit's resize from the size query to the last tile. The tiles are bands of the full width, in
// which the kit rounds every pixel as it does in one whole call.
#include "util/resize_plane.h"

#include <algorithm>

#include "base/status.h"
#include "kit/resize/resize.h"
#include "platform/parallel.h"
#include "util/owned_plane.h"

namespace {

// The functions of the kit that differ between the depths.
template <class T>
struct kit_resize;

template <>
struct kit_resize<uint8_t> {
  // Of the functions that fill a spec, only the linear one is chosen by depth; make_spec calls the
  // 8u ones for the other interpolations of both types.
  static constexpr auto& linear_init = ruk_resize_linear_init_8u;
  static constexpr auto& nearest = ruk_resize_nearest_8u_c1;
  static constexpr auto& linear = ruk_resize_linear_8u_c1;
  static constexpr auto& cubic = ruk_resize_cubic_8u_c1;
  static constexpr auto& super = ruk_resize_super_8u_c1;
  static constexpr auto& lanczos = ruk_resize_lanczos_8u_c1;
};

template <>
struct kit_resize<uint16_t> {
  static constexpr auto& linear_init = ruk_resize_linear_init_16u;
  static constexpr auto& nearest = ruk_resize_nearest_16u_c1;
  static constexpr auto& linear = ruk_resize_linear_16u_c1;
  static constexpr auto& cubic = ruk_resize_cubic_16u_c1;
  static constexpr auto& super = ruk_resize_super_16u_c1;
  static constexpr auto& lanczos = ruk_resize_lanczos_16u_c1;
};

// Where the kit expects the source of a band that begins at row y. The rounding is the kit's.
ptrdiff_t source_row(int y, int from_height, int to_height, ruk_interpolation interpolation) {
  // The two formulas can differ by a row, so they are not interchangeable. For row 49 of 98 made
  // from 2 rows, the integers give 1, while 49 * (2.0 / 98) falls just below 1 and is cut to 0.
  if (interpolation == ruk_interp_super) return int64_t(y) * from_height / to_height;
  return ptrdiff_t(y * (double(from_height) / to_height));
}

// One resize, used for a single run(). It first fills the spec, then asks for the size of the work
// buffer, and then makes the bands, which share the spec but have buffers handed to them.
template <class T>
struct resizing {
  using kit = kit_resize<T>;

  plane<const T> src;
  plane<T> dst;
  ruk_interpolation interpolation;
  ruk_border_type border;
  // Filled by make_spec; make_band needs it complete.
  owned_array<uint8_t> spec = nullptr;

  ruk_status make_spec() {
    const ruk_size from = src.size();
    const ruk_size to = dst.size();
    int spec_size, init_size;
    // Any status other than zero ends the work, so a warning also stops here, before the sizes are
    // used.
    if (ruk_status status =
            ruk_resize_get_size_8u(from, to, interpolation, 0, &spec_size, &init_size)) {
      return status;
    }
    // Needed only while the spec is initialised, so it is released on return, whereas the spec
    // stays for the bands.
    const owned_array<uint8_t> init_buffer = new_array<uint8_t>(init_size);
    spec = new_array<uint8_t>(spec_size);
    if (!init_buffer || !spec) return rukStsNoMemErr;
    switch (interpolation) {
      case ruk_interp_nearest:
        return ruk_resize_nearest_init_8u(from, to, spec.get());
      case ruk_interp_linear:
        return kit::linear_init(from, to, spec.get());
      case ruk_interp_cubic_bc:
        // The parameters B = 0 and C = 0.5 make the cubic a Catmull-Rom spline.
        return ruk_resize_cubic_init_8u(from, to, 0, 0.5f, spec.get(), init_buffer.get());
      case ruk_interp_super:
        return ruk_resize_super_init_8u(from, to, spec.get());
      // Every value not listed is taken as Lanczos, here as in make_band. The two switches must
      // keep the same cases, or a spec would go to the wrong function.
      default:
        return ruk_resize_lanczos_init_8u(from, to, 3, spec.get(), init_buffer.get());
    }
  }

  // Few, because the kit prepares the columns anew for each.
  int band_count() const {
    constexpr int64_t least_pixels = 256 << 10;
    // The larger of the two planes decides, so strong reductions are shared out as well. For 1920
    // x 1080 pixels, 2073600 / 262144 gives 7 bands. The limit by dst.height keeps bands from
    // being empty.
    const int64_t pixels =
        std::max(int64_t(src.width) * src.height, int64_t(dst.width) * dst.height);
    return std::clamp<int64_t>(pixels / least_pixels, 1, std::min(dst.height, 16));
  }

  ruk_status make_band(int first, int last, uint8_t* buffer) const {
    const T* const source = src[source_row(first, src.height, dst.height, interpolation)];
    // The kit gets pointers to the band's own first rows, together with the band's offset in the
    // whole destination. Pointer and offset must both come from `first`. Nearest and supersampling
    // pass no border arguments.
    const auto call = [&](const auto& resize, auto... border_arguments) {
      return resize(source, src.step, dst[first], dst.step, {0, first}, {dst.width, last - first},
                    border_arguments..., spec.get(), buffer);
    };
    switch (interpolation) {
      case ruk_interp_nearest:
        return call(kit::nearest);
      case ruk_interp_linear:
        return call(kit::linear, border, nullptr);
      case ruk_interp_cubic_bc:
        return call(kit::cubic, border, nullptr);
      case ruk_interp_super:
        return call(kit::super);
      default:
        return call(kit::lanczos, border, nullptr);
    }
  }

  ruk_status run() {
    if (ruk_status status = make_spec()) return status;
    int buffer_size;
    // The size is asked for the whole destination, not for a band, so it does not depend on how
    // the rows are divided.
    if (ruk_status status = ruk_resize_get_buffer_size(spec.get(), dst.size(), 1, &buffer_size)) {
      return status;
    }
    if (!src.data || !dst.data) return rukStsNullPtrErr;  // the kit would see it in one band only

    const int bands = band_count();
    // Each band ends where the next begins, and the last ends at dst.height, so no row is missed
    // or made twice. With 1080 rows in 7 bands the tops are 0, 154, 308, 462, 617, 771 and 925.
    // The product is taken in 64 bits.
    const auto top_of = [&](int64_t band) { return int(band * dst.height / bands); };
    const auto make_buffer = [=] { return new_array<uint8_t>(buffer_size); };
    shared_status status;
    const auto resize = [&](const owned_array<uint8_t>& buffer, int band) {
      status.report(make_band(top_of(band), top_of(band + 1), buffer.get()));
    };
    // A false result is returned as a lack of memory; otherwise the answer is what the bands
    // reported.
    return platform::all_or_none(bands, make_buffer, resize) ? status.get() : rukStsNoMemErr;
  }
};

}  // namespace

ruk_status qz_lx_resize_plane(plane<const uint8_t> src, plane<uint8_t> dst,
                              ruk_interpolation interpolation, ruk_border_type border) {
  // The braces fill the fields in their order of declaration, and `spec` starts out null.
  return resizing<uint8_t>{src, dst, interpolation, border}.run();
}

ruk_status qz_lx_resize_plane(plane<const uint16_t> src, plane<uint16_t> dst,
                              ruk_interpolation interpolation, ruk_border_type border) {
  return resizing<uint16_t>{src, dst, interpolation, border}.run();
}

// Prepares everything but the pixels. The order matters: the spec needs its memory before it is
// initialised, and the buffer size is read from the finished spec. Only a view of `src` is kept,
// so its samples must stay in place while bands are made.
ruk_status banded_enlargement::plan(plane<const uint16_t> src, ruk_size to) {
  source = src;
  size = to;
  int spec_size, init_size, buffer_size;
  if (ruk_status status =
          ruk_resize_get_size_8u(src.size(), size, ruk_interp_linear, 0, &spec_size, &init_size)) {
    return status;
  }
  if (!spec.reserve(spec_size)) return rukStsNoMemErr;
  if (ruk_status status = ruk_resize_linear_init_16u(src.size(), size, spec.get())) return status;
  if (ruk_status status = ruk_resize_get_buffer_size(spec.get(), size, 1, &buffer_size)) {
    return status;
  }
  // In bytes, and for one band only, however tall the enlargement is.
  const int64_t band_size = aligned_step<uint16_t>(size.width) * band_height;
  return buffer.reserve(buffer_size) && rows.reserve(band_size) ? rukStsNoErr : rukStsNoMemErr;
}

// Every call writes to the same rows. The last band may be shorter: 100 rows give bands of 32, 32,
// 32 and 4. With ruk_border_in_mem the kit takes neighbours from the memory around `source`, hence
// the extra samples that plan() demands.
plane<const uint16_t> banded_enlargement::band(int first) {
  const plane<uint16_t> band = {reinterpret_cast<uint16_t*>(rows.get()),
                                int(aligned_step<uint16_t>(size.width)), size.width,
                                std::min(band_height, size.height - first)};
  (void)ruk_resize_linear_16u_c1(
      source[source_row(first, source.height, size.height, ruk_interp_linear)], source.step,
      band.data, band.step, {0, first}, band.size(), ruk_border_in_mem, nullptr, spec.get(),
      buffer.get());
  return band;
}
