// Finds records in the tuning parameters that a host hands over.
#pragma once

#include "lx.h"

// The payload of the first record with the id, within the host's data; null if there is none or it
// is shorter than payload_size.
const void* qz_lx_parse_tqd_record(const qz_lx_binary_data* blob, uint16_t id, size_t payload_size);
