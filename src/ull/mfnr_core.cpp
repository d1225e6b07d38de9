// A band of rows is blended, and while it is in the cache its ghosts are replaced by the filtered
// base frame.
#include "ull/mfnr_core.h"

#include "ull/mfnr_loops.h"
#include "ull/single_frame_filter.h"
#include "util/planar_image.h"
#include "util/plane_filters.h"
#include "util/tiles.h"

namespace {

constexpr const char* plane_names[] = {"Luma", "ChromaU", "ChromaV"};

// The parts of a plane for which the filter runs or not. They are as high as a band.
constexpr ruk_size patch = {256, 16};

using blend_loop = decltype(mfnr_blend_rows_x8);

// The loop that brings the weights to the size of the planes, or null.
const blend_loop* choose_blend(ruk_size size, ruk_size weights) {
  const int scale = size.width / weights.width;
  LX_CHECK(scale == size.height / weights.height && (scale == 4 || scale == 8), nullptr,
           QZ_LX_MFNR.as("qz_lx_mfnr_blend"), "Weight planes can only be upscaled 4 or 8 times.");
  return scale == 4 ? &mfnr_blend_rows_x4 : &mfnr_blend_rows_x8;
}

bool has_ghost(plane<const uint8_t> ghosts) {
  uint8_t differences = 0;
  for (int y = 0; y < ghosts.height && differences == 0; y++) {
    for (int x = 0; x < ghosts.width; x++) differences |= ghosts[y][x] ^ no_ghost;
  }
  return differences != 0;
}

// Mixes the filtered base frame into a patch of `merged`.
void mfnr_deghost_blend(int epsilon, plane<const uint8_t> base, plane<const uint8_t> ghosts,
                        plane<uint8_t> merged, ruk_rect part) {
  if (!has_ghost(ghosts.region(part))) return;
  uint8_t pixels[patch.width * patch.height];
  const plane<uint8_t> single = {pixels, patch.width, part.width, part.height};
  guided_filter_sfnr_rows(epsilon, base, {part.x, part.y}, single);
  qz_lx_blend_8u(merged.region(part), single, ghosts.region(part), merged.region(part),
                 ghost_map_bits);
}

// Dumps the picture that draw(plane) makes, if dumps are on.
template <class Draw>
void log_drawn(const dump_name& name, ruk_size size, const Draw& draw) {
  if (qz_lx_log_get_frame_level() <= 0) return;
  const owned_planar_image image(
      qz_lx_planar_image_alloc(size.width, size.height, qz_lx_planar_yuv420));
  if (!image) {
    LX_LOG(WARNING, QZ_LX_MFNR.as("log_plane"), "Failed to allocate log frame.");
    return;
  }
  const auto [y, u, v] = planes_of(*image);
  if (u.empty()) {
    LX_LOG(WARNING, QZ_LX_MFNR.as("log_plane"), "Frame logging failed.");
    return;
  }
  draw(y);
  fill_plane(u, 127);
  fill_plane(v, 127);
  qz_lx_log_yuv_frame(1, {image.get(), 1}, name);
}

}  // namespace

void log_plane(const dump_name& name, plane<const uint8_t> pixels) {
  log_drawn(name, pixels.size(), [=](plane<uint8_t> dump) { copy_plane(pixels, dump); });
}

qz_lx_algo_status qz_lx_mfnr_core(const qz_lx_guided_filter_params& filter,
                                  std::span<const yuv_planes<uint8_t>> frames, int channel,
                                  const block_planes& weights, plane<const uint8_t> ghosts) {
  const plane<const uint8_t> base = frames[0][channel];
  const plane<uint8_t> merged = frames[1][channel];
  const ruk_size size = base.size();
  LX_CHECK(have_one_size(ghosts, size), QZ_LX_ALGO_BAD_ARGUMENT, QZ_LX_MFNR,
           "Ghost map must be the same size as input planes.");
  const blend_loop* const blend = choose_blend(size, weights[0].size());
  LX_CHECK(blend, QZ_LX_ALGO_BAD_ARGUMENT, QZ_LX_MFNR, "MFNR failed.");
  const ruk_status refusal = check_sfnr_params(filter);
  LX_CHECK(refusal == rukStsNoErr, qz_lx_algo_status(refusal), QZ_LX_MFNR, "SFNR failed.");

  weighted_planes planes = {int(frames.size()), {}, {}};
  for (int i = 0; i < planes.count; i++) {
    planes.pixels[i] = frames[i][channel];
    planes.weights[i] = weights[i];
  }

  // These two pictures exist as a whole only for their dumps.
  log_drawn({"Mfnr%s", plane_names[channel]}, size,
            [&](plane<uint8_t> dump) { (*blend)(planes, dump, 0, size.height); });
  log_drawn({"Sfnr%s", plane_names[channel]}, size,
            [&](plane<uint8_t> dump) { qz_lx_guided_filter_sfnr_sse(filter, base, dump); });

  platform::parallel_each(qz_lx_roi_grid_dims(size, patch).height, [&](int band) {
    const int top = band * patch.height;
    (*blend)(planes, merged, top, std::min(top + patch.height, size.height));
    for (int left = 0; left < size.width; left += patch.width) {
      const ruk_rect part = cut_to({left, top, patch.width, patch.height}, size);
      mfnr_deghost_blend(filter.epsilon, base, ghosts, merged, part);
    }
  });
  log_plane({"Deghost%s", plane_names[channel]}, merged);
  return QZ_LX_ALGO_OK;
}
