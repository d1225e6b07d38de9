// Takes out of a frame what moved between it and the reference.
#pragma once

#include "hdr/deghost_params.h"
#include "util/plane.h"

// Writes `other` to `dst`; but where it differs from `reference` by more than its exposure
// explains, with soft edges, the reference at that exposure. All three are 4:2:0 pictures of one
// size, at least 2 x 2, and `dst` lies apart from the other two.
ruk_status qz_lx_deghost_host(yuv_planes<const uint8_t> reference, yuv_planes<const uint8_t> other,
                              yuv_planes<uint8_t> dst, qz_lx_deghost_params params);
