// The image primitives of the kit.
#pragma once

#include "kit/core/alloc.h"
#include "kit/core/convert.h"
#include "kit/core/cpu.h"
#include "kit/core/move.h"
#include "kit/core/status.h"
#include "kit/core/types.h"
#include "kit/matrix/matrix.h"
#include "kit/warp/warp.h"
