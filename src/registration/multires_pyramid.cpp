// One reduction, and the two places for its levels: a pyramid frame, or a buffer beside the luma.
#include "registration/multires_pyramid.h"

#include "base/status.h"
#include "registration/pyramid_loops.h"
#include "util/histogram.h"
#include "util/plane_loops.h"
#include "util/plane_ops.h"

namespace {

// The levels that a kit record notes. It keeps no sizes but its own.
void note_level(ruk_pyramid& record, int level, plane<const uint8_t> image) {
  // Only the pointer is noted, so the pixels must outlive the record. The cast is for the type of
  // the field: level_of hands the pixels out as const again.
  record.levelImages[level] = const_cast<uint8_t*>(image.data);
  record.levelSteps[level] = image.step;
}

// Pointer and step come from note_level, but the size from the record's own table. So a level must
// be noted before it is read.
plane<const uint8_t> level_of(const ruk_pyramid& record, int level) {
  return {static_cast<const uint8_t*>(record.levelImages[level]), record.levelSteps[level],
          record.levelRois[level].width, record.levelRois[level].height};
}

pyramid_levels<const uint8_t> levels_of(const ruk_pyramid& record) {
  pyramid_levels<const uint8_t> levels = {.depth = record.topLevel + 1};
  for (int level = 0; level < levels.depth; level++) levels.planes[level] = level_of(record, level);
  return levels;
}

void map_plane(plane<const uint8_t> src, const qz_lx_hist256& mapping, plane<uint8_t> dst) {
  // The mapping is turned into bytes once, and all rows then look up in the same table.
  uint8_t table[256];
  convert_samples(mapping.lut, table, 256);
  parallel_rows(src.size(), [&](int y) { look_up_row(table, src[y], dst[y], src.width); });
}

}  // namespace

// The work is divided by rows of the smaller plane, the one that is written.
void qz_lx_pyr_down_2x_8u(plane<const uint8_t> src, plane<uint8_t> dst) {
  parallel_bands(dst.size(), [&](int first, int last) { reduce_121_rows(src, dst, first, last); });
}

ruk_status qz_lx_build_multires_pyramid(const qz_frame* source, const qz_lx_hist256* mapping,
                                        int depth, qz_frame* pyramid) {
  LX_CHECK(source && pyramid, rukStsBadArgErr, QZ_LX_PYRAMID_ENGINE_CPU, "Input data is NULL.");
  LX_CHECK(depth >= 1 && depth <= 16, rukStsBadArgErr, QZ_LX_PYRAMID_ENGINE_CPU,
           "Invalid argument - 'depth'.");
  const plane<const uint8_t> luma = luma_of(*source);
  // The levels are places within the pyramid frame, laid out from the size of the luma, so nothing
  // is allocated for them here.
  const pyramid_levels<uint8_t> levels =
      levels_from(pyramid_base<uint8_t>(*pyramid, luma.size()), depth, pyramid_layout::three_taps);
  // The mapping is applied to the finest level only. The coarser ones inherit it, being reduced
  // from that level.
  if (mapping) {
    map_plane(luma, *mapping, levels[0]);
  } else {
    copy_plane(luma, levels[0]);
  }
  // From fine to coarse, as each level is made from the one before. A depth of 1 leaves just the
  // luma.
  for (int k = 1; k < depth; k++) qz_lx_pyr_down_2x_8u(levels[k - 1], levels[k]);
  return rukStsNoErr;
}

ruk_status qz_lx_fill_multires_pyramid(plane<const uint8_t> level0, int depth,
                                       plane<uint8_t> buffer, ruk_pyramid& record) {
  if (depth <= 0) return rukStsBadArgErr;
  // The finest level is noted in place, not copied, and the first reduction reads it through the
  // record.
  note_level(record, 0, level0);
  // Ends at the depth or at the record's top level, whichever comes first: a depth of 5 with a top
  // level of 3 fills levels 1 to 3.
  for (int k = 1; k < depth && k <= record.topLevel; k++) {
    // The buffer starts with level 1, so level k has place k - 1 there, counted from the size of
    // level 1.
    const plane<uint8_t> level =
        buffer.region(pyramid_place(record.levelRois[1], k - 1, pyramid_layout::packed));
    qz_lx_pyr_down_2x_8u(level_of(record, k - 1), level);
    // Must come before the next round, which reads this level back through the record.
    note_level(record, k, level);
  }
  return rukStsNoErr;
}

multires_pyramid::multires_pyramid(plane<const uint8_t> luma, int wanted_depth) {
  // Rounded up, so an odd last column or row keeps a pixel: 1921 becomes 961.
  const ruk_size half = {(luma.width + 1) / 2, (luma.height + 1) / 2};
  buffer = owned_plane<uint8_t>(pyramid_extent(half, wanted_depth - 1, pyramid_layout::packed));
  ruk_pyramid* record = nullptr;
  // Without memory or a record, the constructor returns before any level is set. Only negative
  // statuses count as failures.
  if (!buffer || ruk_pyramid_init(&record, wanted_depth - 1, luma.size(), 2) < 0) return;
  qz_lx_fill_multires_pyramid(luma, wanted_depth, buffer, *record);
  // Copies the pointers and sizes out before the record is freed. The pixels stay in `buffer` and,
  // for the finest level, in the caller's luma, which must therefore outlive this object.
  pyramid_levels::operator=(levels_of(*record));
  ruk_pyramid_free(record);
}
