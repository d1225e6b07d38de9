// Copies that need no memory, and so cannot fail.
#include "hdr/fallback.h"

#include "util/frame.h"
#include "util/plane_ops.h"

void copy_centre(const qz_frame& src, const qz_frame& dst) {
  // Half the margin, rounded down to an even number, so that luma and chroma start at the same
  // pixel pair: a margin of 6 gives 2, not 3.
  const int x = (src.width - dst.width) / 4 * 2;
  const int y = (src.height - dst.height) / 4 * 2;
  const plane<uint8_t> pairs = chroma_pairs_of(dst);
  copy_plane(luma_of(src).region(x, y, dst.width, dst.height), luma_of(dst));
  copy_plane(chroma_pairs_of(src).region(x, y / 2, pairs.width, pairs.height), pairs);
}

void copy_reference(const qz_frame& reference, qz_frame& output) {
  const bool has_room = reference.size <= output.size;
  // Set before the copy, which lays out its rows by this stride.
  if (has_room && have_one_size(reference, output)) output.stride = reference.stride;
  copy_centre(reference, output);
}
