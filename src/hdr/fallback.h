// NV12 frames cut to a size, and what a host gets when HDR fails: the middle exposure.
#pragma once

#include "lx.h"

// Fills the NV12 frame `dst` with the centre of one that is at least as large, from an even column
// and row.
void copy_centre(const qz_frame& src, const qz_frame& dst);

// Fills `output` with the centre of the reference. If that is no larger, as a picture and as a
// buffer, `output` also takes its stride.
void copy_reference(const qz_frame& reference, qz_frame& output);
