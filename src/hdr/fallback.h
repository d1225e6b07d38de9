// NV12 frames cut to a size, and what a host gets when HDR fails: the middle exposure.
#pragma once

#include "lx.h"

// Fills the NV12 frame `dst` with the centre of one that is at least as large, from an even column
// and row.
void copy_centre(const qz_frame& src, const qz_frame& dst);

// Makes `output` a copy of the reference, with its record. Where its buffer is too small for that
// it keeps its own record, and takes the centre.
void copy_reference(const qz_frame& reference, qz_frame& output);
