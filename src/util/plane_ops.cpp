// Interleaved chroma, band by band.
#include "util/plane_ops.h"

#include "util/plane_loops.h"

// Halving an odd width leaves out the last byte: 7 bytes make 3 pairs. The height is that of
// `pairs`.
void split_chroma(plane<const uint8_t> pairs, plane<uint8_t> u, plane<uint8_t> v) {
  parallel_rows(pairs.size(), [=](int y) { split_row(pairs[y], u[y], v[y], pairs.width / 2); });
}

void merge_chroma(plane<const uint8_t> u, plane<const uint8_t> v, plane<uint8_t> pairs) {
  parallel_rows(pairs.size(), [=](int y) { merge_row(u[y], v[y], pairs[y], pairs.width / 2); });
}
