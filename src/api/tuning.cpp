// The TQD format of tuning data: a header, and records that each begin with their size.
#include "api/tuning.h"

#include <cstring>

#include "base/log.h"

namespace {

struct tqd_header {
  uint32_t tag;
  uint32_t size;  // of the whole, with this header
  uint32_t unused[3];
  uint32_t checksum;
};

struct tqd_record {
  uint32_t size;  // with this header; the payload follows
  uint8_t format;
  uint8_t unused;
  uint16_t id;
};

constexpr uint32_t tag(const char (&name)[5]) {
  return name[0] | name[1] << 8 | name[2] << 16 | name[3] << 24;
}
constexpr uint32_t oktb = tag("OKTB"), tqdx = tag("TQDX"), halb = tag("HALB"), drvb = tag("DRVB");

// The data may start at any address.
template <class T>
T read(const void* from, size_t offset) {
  T value;
  std::memcpy(&value, static_cast<const char*>(from) + offset, sizeof value);
  return value;
}

// Half of the sum of all words, the stored checksum among them.
uint32_t checksum_of(const qz_lx_binary_data& blob) {
  uint32_t sum = 0;
  for (size_t i = 0; i < blob.size / 4; i++) sum += read<uint32_t>(blob.data, 4 * i);
  return sum >> 1;
}

bool validate_binary_data(const qz_lx_binary_data* blob) {
  if (!blob || !blob->data) {
    LX_LOG(ERROR, TQD_parser, "Binary data is null pointer.");
    return false;
  }
  constexpr const char* wrong_size =
      "Invalid binary data. Advertised size in header (%u) differs from actual size (%u).";
  if (blob->size < sizeof(tqd_header)) {
    LX_LOG(ERROR, TQD_parser, wrong_size, uint32_t(sizeof(tqd_header)), blob->size);
    return false;
  }
  const auto header = read<tqd_header>(blob->data, 0);
  if (header.tag != oktb && header.tag != tqdx) {
    LX_LOG(ERROR, TQD_parser,
           "Invalid binary data. Required tag is %u (OKTB) or %u (TQDX), actual is %u.", oktb, tqdx,
           header.tag);
    LX_LOG(INFO, TQD_parser, "Tags: TQDX (%u) OKTB (%u) HALB (%u) DRVB (%u)", tqdx, oktb, halb,
           drvb);
    return false;
  }
  if (header.size != blob->size) {
    LX_LOG(ERROR, TQD_parser, wrong_size, header.size, blob->size);
    return false;
  }
  if (qz_lx_log_get_level() >= QZ_LX_LOG_DEBUG) {
    const uint32_t checksum = checksum_of(*blob);
    if (checksum != header.checksum) {
      LX_LOG(WARNING, TQD_parser, "Checksums don't match (calculated %u, header %u).", checksum,
             header.checksum);
    }
  }
  return true;
}

// A record that is shorter than its header or ends behind the data ends the search.
const void* find_record(const qz_lx_binary_data& blob, uint16_t id, size_t payload_size) {
  size_t offset = sizeof(tqd_header);
  while (blob.size - offset >= sizeof(tqd_record)) {
    const auto record = read<tqd_record>(blob.data, offset);
    if (record.size < sizeof record || record.size > blob.size - offset) break;
    LX_LOG(TRACE, TQD_parser, "Record %u: size %u, format id %u.", record.id, record.size,
           record.format);
    if (record.id == id) {
      if (record.size - sizeof record < payload_size) break;
      return static_cast<const char*>(blob.data) + offset + sizeof record;
    }
    offset += record.size;
  }
  return nullptr;
}

}  // namespace

const void* qz_lx_parse_tqd_record(const qz_lx_binary_data* blob, uint16_t id,
                                   size_t payload_size) {
  if (!validate_binary_data(blob)) return nullptr;
  const void* const payload = find_record(*blob, id, payload_size);
  if (!payload) LX_LOG(ERROR, TQD_parser, "Record (%u) not found in TQD data.", id);
  return payload;
}
