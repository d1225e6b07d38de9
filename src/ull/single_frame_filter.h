// The fixed form of the guided filter, which denoises the base frame of a burst where no other
// frame agrees with it. Its coefficients come from 3 x 3 of the pixels in even rows and columns.
#pragma once

#include "ull/guided_filter_params.h"
#include "util/plane.h"

// rukStsBadArgErr, with a line in the log, for all settings but those of the fixed form: half
// resolution, a radius of 1, and neither detail nor smoothed coefficients.
ruk_status check_sfnr_params(const qz_lx_guided_filter_params& params);

// Checks the settings and filters a whole plane into another of its size.
ruk_status qz_lx_guided_filter_sfnr_sse(const qz_lx_guided_filter_params& params,
                                        plane<const uint8_t> src, plane<uint8_t> dst);

// Fills `dst` with the part of that result which begins at `corner`, an even column and row.
PIXEL_LOOP(void, guided_filter_sfnr_rows, int epsilon, plane<const uint8_t> src, ruk_point corner,
           plane<uint8_t> dst);
