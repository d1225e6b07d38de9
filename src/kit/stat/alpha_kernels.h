// Alpha kernels. Each works on one row of `len` pixels at any address, and `dst` may be a source.
// A pixel of four channels is three colours and their alpha. Every product is rounded down, and all
// results are premultiplied.
#pragma once

#include <cstdint>

#include "kit/core/kernel.h"

// Multiplies colours by the alphas of their pixels, by one for all, or by those of a plane. Pixels
// of four channels take the alpha that their colours were multiplied by.
using premul_kernel = void(const uint8_t* src, uint8_t* dst, int64_t len);
using premul_c_kernel = void(const uint8_t* src, uint8_t* dst, uint8_t alpha, int64_t len);
using premul_plane_kernel = void(const uint8_t* src, const uint8_t* srcAlpha, uint8_t* dst,
                                 int64_t len);

KIT_KERNEL(ruk_alpha_premul_8u_ac4_kernel, premul_kernel, premultiply);
KIT_KERNEL(ruk_alpha_premul_c_8u_c4_kernel, premul_c_kernel, premultiply_c<rgba>);
KIT_KERNEL(ruk_alpha_premul_c_8u_c1_kernel, premul_c_kernel, premultiply_c<uint8_t>);
KIT_KERNEL(ruk_alpha_premul_8u_plane_kernel, premul_plane_kernel, premultiply_plane);

// The compositions of ruk_alpha_type. The sources are premultiplied if `premul` is 1, and only
// then. A row that has no part in the result is not read, and may be any pointer.

// Pixels with alphas of their own.
using comp_kernel = void(const uint8_t* src1, const uint8_t* src2, uint8_t* dst, int64_t len,
                         int premul);

KIT_KERNEL(ruk_alpha_comp_over_8u_c4_kernel, comp_kernel, compose<ruk_alpha_over>);
KIT_KERNEL(ruk_alpha_comp_in_8u_c4_kernel, comp_kernel, compose<ruk_alpha_in>);
KIT_KERNEL(ruk_alpha_comp_out_8u_c4_kernel, comp_kernel, compose<ruk_alpha_out>);
KIT_KERNEL(ruk_alpha_comp_atop_8u_c4_kernel, comp_kernel, compose<ruk_alpha_atop>);
KIT_KERNEL(ruk_alpha_comp_xor_8u_c4_kernel, comp_kernel, compose<ruk_alpha_xor>);
KIT_KERNEL(ruk_alpha_comp_plus_8u_c4_kernel, comp_kernel, compose<ruk_alpha_plus>);

// One alpha for all pixels of a source. Those in the rows are neither read nor written.
using comp_c_kernel = void(const uint8_t* src1, uint8_t alpha1, const uint8_t* src2, uint8_t alpha2,
                           uint8_t* dst, int len, int premul);

KIT_KERNEL(ruk_alpha_comp_c_over_8u_ac4_kernel, comp_c_kernel, compose_c<ruk_alpha_over>);
KIT_KERNEL(ruk_alpha_comp_c_in_8u_ac4_kernel, comp_c_kernel, compose_c<ruk_alpha_in>);
KIT_KERNEL(ruk_alpha_comp_c_out_8u_ac4_kernel, comp_c_kernel, compose_c<ruk_alpha_out>);
KIT_KERNEL(ruk_alpha_comp_c_atop_8u_ac4_kernel, comp_c_kernel, compose_c<ruk_alpha_atop>);
KIT_KERNEL(ruk_alpha_comp_c_xor_8u_ac4_kernel, comp_c_kernel, compose_c<ruk_alpha_xor>);
KIT_KERNEL(ruk_alpha_comp_c_plus_8u_ac4_kernel, comp_c_kernel, compose_c<ruk_alpha_plus>);

// One colour, with the alphas in planes of their own.
using comp_plane_kernel = void(const uint8_t* src1, const uint8_t* src1Alpha, const uint8_t* src2,
                               const uint8_t* src2Alpha, uint8_t* dst, int len, int premul);

KIT_KERNEL(ruk_alpha_comp_over_8u_plane_kernel, comp_plane_kernel, compose_plane<ruk_alpha_over>);
KIT_KERNEL(ruk_alpha_comp_in_8u_plane_kernel, comp_plane_kernel, compose_plane<ruk_alpha_in>);
KIT_KERNEL(ruk_alpha_comp_out_8u_plane_kernel, comp_plane_kernel, compose_plane<ruk_alpha_out>);
KIT_KERNEL(ruk_alpha_comp_atop_8u_plane_kernel, comp_plane_kernel, compose_plane<ruk_alpha_atop>);
KIT_KERNEL(ruk_alpha_comp_xor_8u_plane_kernel, comp_plane_kernel, compose_plane<ruk_alpha_xor>);
KIT_KERNEL(ruk_alpha_comp_plus_8u_plane_kernel, comp_plane_kernel, compose_plane<ruk_alpha_plus>);

// The alphas of that result.
using comp_alpha_kernel = void(const uint8_t* src1Alpha, const uint8_t* src2Alpha, uint8_t* dst,
                               int64_t len);

KIT_KERNEL(ruk_alpha_result_over_8u_kernel, comp_alpha_kernel, compose_alpha<ruk_alpha_over>);
KIT_KERNEL(ruk_alpha_result_in_8u_kernel, comp_alpha_kernel, compose_alpha<ruk_alpha_in>);
KIT_KERNEL(ruk_alpha_result_out_8u_kernel, comp_alpha_kernel, compose_alpha<ruk_alpha_out>);
KIT_KERNEL(ruk_alpha_result_atop_8u_kernel, comp_alpha_kernel, compose_alpha<ruk_alpha_atop>);
KIT_KERNEL(ruk_alpha_result_xor_8u_kernel, comp_alpha_kernel, compose_alpha<ruk_alpha_xor>);
KIT_KERNEL(ruk_alpha_result_plus_8u_kernel, comp_alpha_kernel, compose_alpha<ruk_alpha_plus>);
