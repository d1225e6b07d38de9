// HDR on the processor.
#pragma once

#include "hdr/instance.h"

const qz_lx_hdr_version_ops* qz_lx_hdr_cpu_get_ops();
