// ULL version 1 on the image processing unit.
#pragma once

#include "ull/v1_instance.h"

const qz_lx_ull_version_ops* qz_lx_ull_qve_get_ops();
