// The arguments of a firmware: a block of parameters and, for most, a block of tables. A family of
// firmware is a record of parameters that names its tables and its texts.
#pragma once

#include <cstddef>

#include "base/log.h"
#include "isp/unit_memory.h"

// The start of every block of parameters.
struct fw_header {
  uint32_t reserved;
  uint32_t completed;  // set by the firmware when it has finished
  uint32_t address;    // of this block, on the unit
};

struct fw_geometry {
  int32_t width;
  int32_t height;
  int32_t stride;
};

inline fw_geometry geometry_of(const qz_frame& frame) {
  return {frame.width, frame.height, frame.stride};
}

// A table as the unit's vectors read it: each eight entries fill a row, sixteen times over.
template <int Entries>
struct replicated_table {
  uint16_t rows[Entries / 8][16][8];

  template <class Entry>
  void tabulate(const Entry& entry) {
    for (int i = 0; i < Entries; i++) {
      const uint16_t value = uint16_t(entry(i));
      for (uint16_t* const copy : rows[i / 8]) copy[i % 8] = value;
    }
  }
  template <class Table>
  void assign(const Table& entries) {
    static_assert(sizeof entries == Entries * sizeof entries[0]);
    tabulate([&](int i) { return entries[i]; });
  }
};

using byte_indexed = replicated_table<256>;

// How a family tells of its failures; null says nothing.
struct fw_texts {
  log_source module = {};
  // The functions in whose names it speaks.
  const char* allocate = nullptr;
  const char* hand_over = nullptr;
  const char* release = nullptr;

  const char* no_memory = nullptr;
  const char* not_mapped = nullptr;
  const char* no_address = nullptr;
  const char* params_refused = nullptr;
  const char* tables_refused = nullptr;
  const char* not_unmapped = nullptr;
};

class qz_lx_fw_args {
 public:
  // False without memory.
  bool allocate(const qz_lx_context& ctx);

  // Maps the blocks and names them to a loaded firmware: 0, or the status of what failed, and then
  // nothing stays mapped.
  int hand_over(const qz_lx_acc_api& acc, uint32_t handle);
  bool is_handed_over() const { return params.mapping.address() != 0; }

  // Unmaps both: 0, or the bits of the failures.
  int release();

  fw_header& header() const { return *static_cast<fw_header*>(params.data()); }

 protected:
  qz_lx_fw_args(const fw_texts& texts, size_t params_size, size_t memory_size)
      : texts(texts), params_size(params_size), memory_size(memory_size) {}

  unit_buffer params, memory;

 private:
  void complain(const char* function, const char* text) const;
  int map_and_name(const qz_lx_acc_api& acc, uint32_t handle);

  const fw_texts& texts;
  const size_t params_size, memory_size;
};

// The `tables` of a family that has none.
struct no_tables {};

template <class Params>
class fw_args : public qz_lx_fw_args {
 public:
  using Tables = typename Params::tables;

  fw_args()
      : qz_lx_fw_args(Params::texts, sizeof(Params), std::is_empty_v<Tables> ? 0 : sizeof(Tables)) {
  }

  Params& block() const { return *static_cast<Params*>(params.data()); }
  Tables& tables() const { return *static_cast<Tables*>(memory.data()); }

  // The block as it is before a run is written into it: its address, and its constant words.
  Params& fresh_block() {
    block() = {.header = {0, 0, params.mapping.address()}};
    return block();
  }
};

// How many parts of that size it takes to cover a length, and the size of the last.
constexpr int32_t parts_of(int32_t length, int32_t part) { return (length + part - 1) / part; }
constexpr int32_t last_part_of(int32_t length, int32_t part) { return (length - 1) % part + 1; }

// Whether a field of the record that the macro BLOCK names lies where the firmware looks for it.
#define FIELD_AT(offset, field) (offsetof(BLOCK, field) == offset)
#define TABLE_AT(offset, table) (offsetof(BLOCK::tables, table) == offset)
