// HDR version 2: on the image processing unit, or on the reference engines that stand for it.
#pragma once

#include "hdr/instance.h"

const qz_lx_hdr_version_ops* qz_lx_hdr_v2_get_ops();
