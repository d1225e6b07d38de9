// The image primitives of the kit.
#pragma once

#include "kit/core/alloc.h"
#include "kit/core/convert.h"
#include "kit/core/cpu.h"
#include "kit/core/move.h"
#include "kit/core/status.h"
#include "kit/core/types.h"
#include "kit/filter/convolution.h"
#include "kit/matrix/matrix.h"
#include "kit/stat/alpha.h"
#include "kit/stat/color.h"
#include "kit/stat/histogram.h"
#include "kit/stat/logical.h"
#include "kit/stat/lut.h"
#include "kit/stat/sum.h"
#include "kit/stat/threshold.h"
#include "kit/warp/warp.h"
