// Finds records in the tuning parameters that a host hands over.
#pragma once

#include <cstring>

#include "lx.h"

// The payload of the first record with the id, within the host's data; null if there is none or it
// is shorter than payload_size.
const void* qz_lx_parse_tqd_record(const qz_lx_binary_data* blob, uint16_t id, size_t payload_size);

// Copies that payload over `data`, if there is one.
template <class Data>
bool read_tuning(const qz_lx_binary_data* blob, uint16_t id, Data& data) {
  const void* const payload = qz_lx_parse_tqd_record(blob, id, sizeof data);
  if (payload) std::memcpy(&data, payload, sizeof data);
  return payload;
}
