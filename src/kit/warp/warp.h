// Affine and perspective warps.
//
// `src` and `dst` point at pixel (0, 0) of their images, and all coordinates are those of the whole
// images, with pixel centres at integers. A pixel of `dstRoi` is written only when its source
// position lies in `srcRoi`, which ends at the centres of its outer pixels; all others keep their
// values. Interpolation may read pixels of the source image beside `srcRoi`. Calls on separate
// regions of one destination may run at the same time.
//
// `interpolation` is ruk_interp_nearest, ruk_interp_linear or ruk_interp_cubic; a source that is
// too small for it gets the next simpler one. The cubic is Lagrange's, the polynomial through the
// nearest four pixels along each axis. With ruk_interp_linear the perspective warps may round down;
// ruk_interp_linear_half_up is the same to the nearest.
//
// The affine warps take any step, the perspective warps positive ones. Two warnings say that
// nothing was written: rukStsWrongIntersectROI when `srcRoi` lies outside the source,
// rukStsWrongIntersectQuad when nothing of it lands in `dstRoi`.
#pragma once

#include "kit/core/entry.h"
#include "kit/core/types.h"

// `coeffs` take a destination pixel (x, y, 1) to its source position. Rounding may leave out pixels
// that come from the very edge of `srcRoi`, such as the last column of a scaling from edge to edge.
// Here the affine warp refuses a source region of one column or row, with rukStsCoeffErr.
KIT_FUNCTION(ruk_status, ruk_warp_affine_back_8u_c1, const uint8_t* src, ruk_size srcSize,
             int srcStep, ruk_rect srcRoi, uint8_t* dst, int dstStep, ruk_rect dstRoi,
             const double coeffs[2][3], int interpolation);
KIT_FUNCTION(ruk_status, ruk_warp_perspective_back_8u_c1, const uint8_t* src, ruk_size srcSize,
             int srcStep, ruk_rect srcRoi, uint8_t* dst, int dstStep, ruk_rect dstRoi,
             const double coeffs[3][3], int interpolation);

// Warps one convex quadrangle onto another, corner (x, y) to corner. Where `srcQuad` lies inside
// `srcRoi`, ruk_interp_smooth_edge in `interpolation` blends the slanted edges of the result into
// what lies around them.
//
// Three corners decide an affine warp. If the fourth of `dstQuad` is not where they put it, theirs
// is used and the status is the warning rukStsAffineQuadChanged. Rounding may also bring it where a
// coordinate of the fourth should be 0, as in a scaling that starts at (0, 0).
KIT_FUNCTION(ruk_status, ruk_warp_affine_quad_8u_c1, const uint8_t* src, ruk_size srcSize,
             int srcStep, ruk_rect srcRoi, const double srcQuad[4][2], uint8_t* dst, int dstStep,
             ruk_rect dstRoi, const double dstQuad[4][2], int interpolation);
KIT_FUNCTION(ruk_status, ruk_warp_perspective_quad_8u_c1, const uint8_t* src, ruk_size srcSize,
             int srcStep, ruk_rect srcRoi, const double srcQuad[4][2], uint8_t* dst, int dstStep,
             ruk_rect dstRoi, const double dstQuad[4][2], int interpolation);

// The same warps for images of any form, whose code is layout + 8 * type:
//
//   layout   0 c1, 1 c3, 2 ac4, 3 p3, 4 c4, 5 p4
//   type     0 8u, 1 32f, 2 16u, 3 64f (affine warps only)
//
// A planar image is given by an array of the addresses of its planes, which share one step; calls
// may share the array. The alpha of ac4 keeps its values, except that smooth edges blend it too.
// ruk_interp_linear_half_up is for form 0 alone.
KIT_FUNCTION(ruk_status, ruk_warp_affine_back, const void* src, ruk_size srcSize, int srcStep,
             ruk_rect srcRoi, void* dst, int dstStep, ruk_rect dstRoi, int form,
             const double coeffs[2][3], int interpolation);
KIT_FUNCTION(ruk_status, ruk_warp_perspective_back, const void* src, ruk_size srcSize, int srcStep,
             ruk_rect srcRoi, void* dst, int dstStep, ruk_rect dstRoi, int form,
             const double coeffs[3][3], int interpolation);
KIT_FUNCTION(ruk_status, ruk_warp_affine_quad, const void* src, ruk_size srcSize, int srcStep,
             ruk_rect srcRoi, const double srcQuad[4][2], void* dst, int dstStep, ruk_rect dstRoi,
             const double dstQuad[4][2], int form, int interpolation);
KIT_FUNCTION(ruk_status, ruk_warp_perspective_quad, const void* src, ruk_size srcSize, int srcStep,
             ruk_rect srcRoi, const double srcQuad[4][2], void* dst, int dstStep, ruk_rect dstRoi,
             const double dstQuad[4][2], int form, int interpolation);

// Where `coeffs` take the corner pixels of `srcRoi`, clockwise from the top left one. If that is no
// finite, convex quadrangle, it is written all the same and the status is rukStsCoeffErr.
KIT_FUNCTION(ruk_status, ruk_get_affine_quad, ruk_rect srcRoi, double quad[4][2],
             const double coeffs[2][3]);
KIT_FUNCTION(ruk_status, ruk_get_perspective_quad, ruk_rect srcRoi, double quad[4][2],
             const double coeffs[3][3]);
