// Small matrices of floats: inversion, least squares by QR decomposition, products with vectors.
//
// Element (i, j) of a matrix lies i * rowStride + j * elemStride bytes after its first. A stride is
// any positive multiple of 4, so exchanging the two passes the transpose. Results differ in their
// last bits between levels, with the element strides and with the alignment of vectors and buffers.
#pragma once

#include "kit/core/entry.h"
#include "kit/core/types.h"

// `buffer` holds order * (order + 1) floats; orders 1 and 3 to 6 leave it alone, but it is never
// null. Source, buffer and destination lie apart. After rukStsSingularErr `dst` is of no use.
//
// The determinant must lie well within the range of floats: a tiny one, or a tiny pivot, can count
// as 0, and a determinant or a minor that overflows can spoil the inverse without an error. The
// time grows with the fifth power of the order.
KIT_FUNCTION(ruk_status, ruk_matrix_invert_32f, const float* src, int srcRowStride,
             int srcElemStride, float* buffer, float* dst, int dstRowStride, int dstElemStride,
             int order);

// Decomposes a matrix that is at least as high as wide. `dst`, which may be `src` with the same
// strides, takes R on and above its diagonal and below it the Householder vectors without their
// leading 1. `buffer` holds `height` floats. rukStsDivByZeroErr says that the squared norm of a
// column, from the diagonal down, fell below 2^-23; `dst` is then half done. The last column of a
// square is not tested.
KIT_FUNCTION(ruk_status, ruk_matrix_qr_decomp_32f, const float* src, int srcRowStride,
             int srcElemStride, float* buffer, float* dst, int dstRowStride, int dstElemStride,
             int width, int height);

// The least-squares solution `dst` of a system, from its decomposition `src` and its right-hand
// side `src2`. `buffer` holds `height` floats. A zero on the diagonal of R is no error: it gives
// results that are not finite.
KIT_FUNCTION(ruk_status, ruk_matrix_qr_back_subst_32f, const float* src, int srcRowStride,
             int srcElemStride, float* buffer, const float* src2, int src2ElemStride, float* dst,
             int dstElemStride, int width, int height);

// The matrix `src1` times the vector `src2`. The `height` results lie apart from both.
KIT_FUNCTION(ruk_status, ruk_matrix_mul_mv_32f, const float* src1, int src1RowStride,
             int src1ElemStride, int width, int height, const float* src2, int src2ElemStride,
             int vectorLen, float* dst, int dstElemStride);
