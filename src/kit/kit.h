// The image primitives of the kit. An image, or a region of one, is passed as the address of its
// first pixel, its step (the bytes from a row to the next) and its size in pixels. Unless a header
// allows any step, one that is negative or shorter than a row may be refused with rukStsStepErr.
//
// Until ruk_init_cpu_dispatch is called, every function runs at the lowest level, and some take
// several times as long.
#pragma once

#include "kit/arith/floats.h"
#include "kit/arith/scaled.h"
#include "kit/arith/unscaled.h"
#include "kit/core/alloc.h"
#include "kit/core/convert.h"
#include "kit/core/cpu.h"
#include "kit/core/cpu_info.h"
#include "kit/core/float_environment.h"
#include "kit/core/move.h"
#include "kit/core/status.h"
#include "kit/core/types.h"
#include "kit/filter/box.h"
#include "kit/filter/convolution.h"
#include "kit/filter/minimum.h"
#include "kit/filter/pyramid.h"
#include "kit/filter/pyramid_down.h"
#include "kit/filter/sobel.h"
#include "kit/matrix/matrix.h"
#include "kit/resize/resize.h"
#include "kit/stat/alpha.h"
#include "kit/stat/color.h"
#include "kit/stat/histogram.h"
#include "kit/stat/logical.h"
#include "kit/stat/lut.h"
#include "kit/stat/statistics.h"
#include "kit/stat/sum.h"
#include "kit/stat/threshold.h"
#include "kit/warp/warp.h"
