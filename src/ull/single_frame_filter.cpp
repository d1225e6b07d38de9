// The settings that the fixed form accepts, and its walk over a whole plane.
#include "ull/single_frame_filter.h"

#include "base/status.h"
#include "util/plane_ops.h"

ruk_status check_sfnr_params(const qz_lx_guided_filter_params& params) {
  // Epsilon is left out, as any value is accepted: the row loop halves it and raises a negative
  // one to 0.
  const bool is_fixed_form = params.scale_shift == 1 && params.radius == 1 &&
                             !params.detail_enable && !params.smooth_coefficients;
  LX_CHECK(is_fixed_form, rukStsBadArgErr, QZ_LX_GUIDED_FILTER.as("qz_lx_guided_filter_sfnr_sse"),
           "Bad configuration for SFNR filter");
  return rukStsNoErr;
}

ruk_status qz_lx_guided_filter_sfnr_sse(const qz_lx_guided_filter_params& params,
                                        plane<const uint8_t> src, plane<uint8_t> dst) {
  if (ruk_status status = check_sfnr_params(params)) return status;
  // Bands are counted in pairs of rows, so that each begins on an even row. A height of 7 gives 4
  // pairs, and the last ends at min(8, 7).
  parallel_bands({dst.width, (dst.height + 1) / 2}, heavy_work, [&](int first, int last) {
    const plane<uint8_t> band = dst.band(2 * first, std::min(2 * last, dst.height));
    // The source stays whole, for coefficients at a band's edge need sample rows beyond it.
    guided_filter_sfnr_rows(params.epsilon, src, {0, 2 * first}, band);
  });
  return rukStsNoErr;
}
