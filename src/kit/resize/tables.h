// Fills the tables of one axis of a resize spec, whose lengths and table pointers are set.
#pragma once

#include "kit/resize/axis.h"

void ruk_resize_nearest_table(ruk_resize_axis& axis);
void ruk_resize_linear_table(ruk_resize_axis& axis);
void ruk_resize_linear_table_8u(ruk_resize_axis& axis, bool isX);
void ruk_resize_cubic_table(ruk_resize_axis& axis, float valueB, float valueC);
void ruk_resize_lanczos_table(ruk_resize_axis& axis, int lobes);
void ruk_resize_super_table(ruk_resize_axis& axis);
