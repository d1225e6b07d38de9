// The luma's part of the model of the unit's SCE, which only tests run.
#pragma once

#include "ull/sce_ref.h"

// Enhances a plane into another one. Without memory it is copied as it is.
void sce_ref_luma(const sce_ref_params& params, plane<const uint8_t> src, plane<uint8_t> dst);
