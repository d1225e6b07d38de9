// Kernels of the minimum filter, which works in two passes: the row kernel puts the minima along
// each source row into a ring of as many rows as the mask has, and a column kernel takes those down
// the ring. Of equal floats the last one counts. What is not a number replaces the minimum so far,
// and is itself replaced by what comes next.
#pragma once

#include <cstdint>

#include "kit/core/kernel.h"

// A pixel has `step` elements, and `span` is the mask's width in elements.
template <class T>
using minimum_row = void(const T* src, T* ringRow, int n, int span, int step);

KIT_KERNEL(ruk_filter_min_row_16s, minimum_row<int16_t>, least_along);
KIT_KERNEL(ruk_filter_min_row_32f, minimum_row<float>, least_along);

// `ringStride` counts elements. `n` counts them too, but pixels where alpha is left alone.
template <class T>
using minimum_column = void(const T* ring, int ringStride, T* dst, int n, int rows);

KIT_KERNEL(ruk_filter_min_column_16s, minimum_column<int16_t>, least_down);
KIT_KERNEL(ruk_filter_min_column_32f, minimum_column<float>, least_down);
KIT_KERNEL(ruk_filter_min_column_16s_ac4, minimum_column<int16_t>, least_down_ac4);
KIT_KERNEL(ruk_filter_min_column_32f_ac4, minimum_column<float>, least_down_ac4);
