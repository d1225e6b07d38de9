// Rows of interleaved chroma, taken apart and put together, and rows through a table.
#include "util/plane_loops.h"

#include "util/lane_tables.h"

namespace LEVEL {

void split_row(const uint8_t* __restrict pairs, uint8_t* __restrict first,
               uint8_t* __restrict second, int count) {
  for (ptrdiff_t x = 0; x < count; x++) {
    first[x] = pairs[2 * x];
    second[x] = pairs[2 * x + 1];
  }
}

void merge_row(const uint8_t* __restrict first, const uint8_t* __restrict second,
               uint8_t* __restrict pairs, int count) {
  for (ptrdiff_t x = 0; x < count; x++) {
    pairs[2 * x] = first[x];
    pairs[2 * x + 1] = second[x];
  }
}

void look_up_row(const uint8_t table[256], const uint8_t* from, uint8_t* to, int count) {
  byte_table entries;
  entries.assign(table);
  along<register_size>(count, [&](run at) { store(to, at, entries[load(from, at)]); });
}

}  // namespace LEVEL
