// Pictures of the steps of an SCE tile, for whoever tunes it.
#pragma once

#include "ull/sce_loops.h"
#include "util/resize_plane.h"

// From frame-log level 2 on, which only tests set: eleven pictures of the size of `output`. Those
// of a later tile of that size replace them.
void dump_sce_tile(const sce_layers& layers, const tone_curve& curve,
                   banded_enlargement& middle_gains, banded_enlargement& detail_gains,
                   plane<const uint8_t> output);
