// Most steps leave no plane behind, so their pictures are made anew from the layers.
#include "ull/sce_tile_dumps.h"

#include <mutex>

#include "base/status.h"
#include "kit/core/convert.h"
#include "util/dumps.h"
#include "util/owned_plane.h"
#include "util/plane_ops.h"

namespace {

// Redraws the steps of a finished tile from its layers, the curve and the gains, and logs each as
// a grey picture. One 8-bit picture is reused for all of them, so each is written out before the
// next is drawn. Gains pass through a second, 16-bit plane. That plane also feeds the first-level
// picture, which therefore has to come after the middle gains and before the detail gains.
constexpr int dump_level = 2;

class tile_dumps {
 public:
  explicit tile_dumps(ruk_size size) : picture(size), gains(size) {}

  // Both planes are needed: with either allocation failed, no picture is drawn.
  explicit operator bool() const { return picture && gains; }

  // The magnitudes of rule(a sample of each source, in eighths), up to 255 levels.
  template <class Rule, class... Source>
  void dump_16bit_roi(const char* name, const Rule& rule, plane<Source>... sources) {
    // The rule works in eighths, and the shift by 3 brings its result back to whole levels. A
    // difference of -21 eighths becomes 21, then 3. Without the limit, a larger result would wrap
    // around in its byte.
    const auto shown = [&](auto... samples) {
      return std::min(qz_lx_round_shift(std::abs(rule(in_eighths(samples)...)), 3), 255);
    };
    transform_plane(picture, shown, sources...);
    write(name);
  }

  // Gains are shown with the whole range of their type.
  void dump_tone_gains(const char* name, const tone_curve& curve,
                       plane<const uint16_t> background) {
    // The samples of the background index the curve as they are, without a conversion to levels.
    const auto gain_at = [&](int level) { return curve.of[level].gain; };
    transform_plane(gains, gain_at, background);
    (void)ruk_scale_16u8u_c1(gains.data, gains.step, picture.data, picture.step, picture.size(),
                             ruk_hint_accurate);
    write(name);
  }

  // The plane that it returns lasts until the next gains.
  plane<uint16_t> dump_detail_gains(const char* name, banded_enlargement& enlarged) {
    // The enlarged gains are handed out in bands, so they are gathered into one plane first: the
    // scaling below and the first-level picture both read them whole.
    banded_enlargement::each_band(gains.height, [&](int first, int last) {
      copy_window(enlarged.band(first), {0, 0}, gains.band(first, last));
    });
    (void)ruk_scale_16s8u_c1(reinterpret_cast<const int16_t*>(gains.data), gains.step, picture.data,
                             picture.step, picture.size(), ruk_hint_accurate);
    write(name);
    return gains;
  }

 private:
  // Wraps the picture as a planar image with luma alone, hence the two null planes. The size
  // counts whole steps, padding included. The name goes through "%s", so that a percent sign in it
  // would not be read as a format.
  void write(const char* name) const {
    const qz_lx_planar_image image = {picture.width,
                                      picture.height,
                                      picture.step,
                                      qz_lx_planar_gray,
                                      picture.step * picture.height,
                                      picture.data,
                                      nullptr,
                                      nullptr};
    qz_lx_log_yuv_frame(dump_level, {&image, 1}, {"%s", name});
  }

  owned_plane<uint8_t> picture;
  owned_plane<uint16_t> gains;
};

}  // namespace

void dump_sce_tile(const sce_layers& layers, const tone_curve& curve,
                   banded_enlargement& middle_gains, banded_enlargement& detail_gains,
                   plane<const uint8_t> output) {
  // Tested before the lock and the allocation, so that an ordinary run pays for one comparison
  // only.
  if (qz_lx_log_get_frame_level() < dump_level) return;
  static std::mutex files;  // tiles share their names
  // Held to the end of the function: the pictures of one tile are all written before another
  // thread starts on its own.
  const std::lock_guard lock(files);
  tile_dumps dumps(output.size());
  // Without memory the tile merely goes undrawn; its output is already complete.
  LX_CHECK(dumps, , QZ_LX_SCE.as("dump_16bit_roi"), "Memory allocation failed.");

  const auto same = [](int level) { return level; };
  const auto lifted = [&](int global) { return curve.of[global].lifted; };
  const auto details = [&](int fine, int coarse, int global) {
    return lifted_details(fine - coarse, curve.of[global]);
  };
  // The tile as it would look with the middle details alone: the lifted global background plus the
  // lifted difference of the two backgrounds, weighted by the middle gain.
  const auto first_level = [&](int local, int global, int gain) {
    return with_details(lifted(global), details(local, global, global), gain);
  };
  const auto [source, local, global] = layers;
  dumps.dump_16bit_roi("local-background", same, local);
  dumps.dump_16bit_roi("local-details", std::minus(), source, local);
  dumps.dump_16bit_roi("global-details", std::minus(), local, global);
  dumps.dump_16bit_roi("global-background", same, global);
  dumps.dump_16bit_roi("global-background-gce", lifted, global);
  dumps.dump_tone_gains("gce-gain", curve, global);
  // A view of the shared plane of gains, not a copy. The detail gains further down overwrite it.
  const plane<uint16_t> middle_gain = dumps.dump_detail_gains("middle-details-gain", middle_gains);
  dumps.dump_16bit_roi("first-level-recon", first_level, local, global, middle_gain);
  dumps.dump_16bit_roi("local-details-gce", details, source, local, global);
  dumps.dump_detail_gains("detail-gain", detail_gains);
  dumps.dump_16bit_roi("output", same, output);
}
