// What the frames of a burst differ by gives the weights and the ghost map, and these merge them.
#include "ull/mfnr.h"

#include "ull/mfnr_core.h"
#include "util/resize_plane.h"

namespace {

// A view of the same memory: a word becomes two neighbouring bytes, so the width doubles while the
// step stays.
plane<const uint8_t> bytes_of(plane<const uint16_t> words) {
  return {reinterpret_cast<const uint8_t*>(words.data), words.step, 2 * words.width, words.height};
}

}  // namespace

qz_lx_algo_status qz_lx_mfnr(const mfnr_params& params,
                             std::span<const yuv_planes<uint8_t>> frames) {
  // The merge writes into `frames[1]`, which has to exist.
  if (frames.size() < 2) return QZ_LX_ALGO_OK;
  const auto [width, height] = frames[0].y.size();

  // At 1920 x 1080 and blocks of 8 this is 240 x 135, so the core enlarges weights 8 times for
  // luma and 4 times for chroma.
  const block_planes weights({width / mfnr_block_size, height / mfnr_block_size},
                             int(frames.size()));
  const owned_plane<uint8_t> ghosts(width, height);
  const owned_plane<uint8_t> chroma_ghosts(width / 2, height / 2);
  LX_CHECK(weights && ghosts && chroma_ghosts, QZ_LX_ALGO_NO_MEMORY, QZ_LX_MFNR,
           "Memory allocation failed.");

  // Has to come before any merge, since it compares the luma and chroma of the second frame, which
  // the merges overwrite.
  qz_lx_algo_status status = calculate_weights(params.luma_noise_levels, frames, weights);
  LX_CHECK(status == QZ_LX_ALGO_OK, status, QZ_LX_MFNR, "MFNR weight calculation failed.");
  log_plane("WEIGHT_MAP", bytes_of(weights[0]));

  status = qz_lx_ghost_map_weights(params.deghost_params, weights[0], ghosts);
  LX_CHECK(status == QZ_LX_ALGO_OK, status, QZ_LX_MFNR, "Ghost map estimation failed.");
  log_plane("GHOST_MAP", ghosts);

  status = qz_lx_mfnr_core(params.mfnr_luma_filter, frames, 0, weights, ghosts);
  LX_CHECK(status == QZ_LX_ALGO_OK, status, QZ_LX_MFNR, "Core MFNR failed on Y plane.");

  // The core refuses a ghost map that differs in size from its plane, so chroma gets one of half
  // the size.
  LX_CHECK(qz_lx_resize_plane_8u(ghosts, chroma_ghosts, ruk_interp_nearest, ruk_border_repl) == 0,
           QZ_LX_ALGO_FAILED, QZ_LX_MFNR, "Ghost map scaling failed.");
  log_plane("GHOST_UV", chroma_ghosts);

  const auto merge_chroma = [&](int channel) {
    return qz_lx_mfnr_core(params.mfnr_chroma_filter, frames, channel, weights, chroma_ghosts);
  };
  // A failure on V does not keep U from being merged; both are logged separately and their codes
  // joined at the end.
  const qz_lx_algo_status v_status = merge_chroma(2);
  if (v_status != QZ_LX_ALGO_OK) LX_LOG(ERROR, QZ_LX_MFNR, "Core MFNR failed on V plane.");
  const qz_lx_algo_status u_status = merge_chroma(1);
  if (u_status != QZ_LX_ALGO_OK) LX_LOG(ERROR, QZ_LX_MFNR, "Core MFNR failed on U plane.");
  return qz_lx_algo_status(v_status | u_status);
}
