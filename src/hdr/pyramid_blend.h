// Two planes mixed without a seam: the coarser a detail, the wider its transition. The deghosting's
// selection mode needs it, which only tests switch on.
#pragma once

#include "kit/core/status.h"
#include "util/plane.h"

// A weight of 0 gives `second`, one of 255 nearly `first`. The planes have one size, and `dst` may
// be any of the others; it is written only on success. The pyramids have 8 levels, so the shorter
// side must be at least 256 >> depth_allowance.
ruk_status pyramid_blend_8u_p1(plane<const uint8_t> first, plane<const uint8_t> second,
                               plane<const uint8_t> weight, plane<uint8_t> dst,
                               int depth_allowance);
