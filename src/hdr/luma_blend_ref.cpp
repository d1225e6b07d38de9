// All pyramids have one layout, so their levels are weighed and blended as one plane, strip by
// strip. Weights exist only for the strip whose turn it is.
#include "hdr/luma_blend_ref.h"

#include "kit/arith/floats.h"
#include "kit/core/convert.h"
#include "registration/gaussian_pyramid.h"
#include "registration/laplacian_pyramid.h"
#include "util/dumps.h"
#include "util/tiles.h"

namespace {

// Turns three exposures into one luma by summing their Laplacian details under weights. `build`
// makes Gaussian pyramids of the first two inputs, from which the weights come, and Laplacian ones
// of all three. `weighted_blending` then replaces the first Laplacian pyramid by the weighted sum,
// one strip per task. `qz_lx_luma_blend` sharpens that sum in place and collapses it into the
// output, so the steps must keep this order and the first frame's own details are gone after
// blending.
constexpr int32_t largest_detail = 8191;
constexpr int dump_level = 3;

// `extent` is the size of the plane that holds all levels with the gaps between them, not that of
// the image. Whoever walks over it covers every level at once.
struct burst_pyramids {
  owned_frame lumas[2];    // Gaussian; the bright frame has no say in the weights
  owned_frame details[3];  // Laplacian; the first becomes the blend
  ruk_size extent;
};

// The extent is taken from the first input alone, so the inputs must have one size. On failure
// `out` stays partly filled, and its owner frees what is there.
ruk_status build(std::span<const qz_frame, 3> inputs, int levels, int kernel_size,
                 burst_pyramids& out) {
  constexpr log_source source = QZ_LX_LUMA_BLEND_ENGINE_CPU.as("qz_lx_luma_blend");
  const pyramid_layout layout = pyramid_kernel(kernel_size).layout;
  out.extent = pyramid_extent(luma_of(inputs[0]).size(), levels, layout);
  for (int i = 0; i < 2; i++) {
    out.lumas[i] = alloc_pyramid_frame(luma_of(inputs[i]).size(), levels, layout);
    LX_CHECK(out.lumas[i], rukStsMemAllocErr,
             QZ_LX_LUMA_BLEND_ENGINE_CPU.as("qz_lx_weights_compute"), "Allocation failed.");
    fill_plane(pyramid_base<uint8_t>(*out.lumas[i], out.extent), 0);  // its gaps are weighed, too
    const ruk_status status =
        qz_lx_build_gaussian_pyramid(inputs[i], levels, kernel_size, 0, *out.lumas[i]);
    if (status != rukStsNoErr) return status;
  }
  // These are 16 bits wide and read back as int16_t, since a detail may be negative.
  for (int i = 0; i < 3; i++) {
    out.details[i] =
        alloc_pyramid_frame(luma_of(inputs[i]).size(), levels, layout, qz_frame_format_raw16);
    LX_CHECK(out.details[i], rukStsMemAllocErr, source, "Allocation failed.");
    const ruk_status status =
        qz_lx_build_laplacian_pyramid(inputs[i], levels, kernel_size, *out.details[i]);
    LX_CHECK(status == rukStsNoErr, status, source, "Building Laplacian pyramid failed.");
  }
  return rukStsNoErr;
}

// The base gets an empty size here, so the bounds come from `part` alone. Callers must keep it
// inside the pyramid.
template <class T>
plane<T> part_of(const owned_frame& pyramid, ruk_rect part) {
  return pyramid_base<T>(*pyramid, {}).region(part);
}

// `part` is in the coordinates of the pyramid, but the weights are written from the top left of
// their planes. So the same small planes serve strips from anywhere.
void weigh(const burst_pyramids& burst, ruk_rect part, const qz_lx_luma_weights& tables,
           const plane_stack<uint16_t, 3>& weights) {
  qz_lx_weights_compute(part_of<uint8_t>(burst.lumas[0], part),
                        part_of<uint8_t>(burst.lumas[1], part), tables,
                        {weights[0], weights[1], weights[2]});
}

void dump_weights(const burst_pyramids& burst, const qz_lx_luma_weights& tables) {
  // Leaves before anything is allocated. The weights are made anew for the dump because the strips
  // never hold those of a whole pyramid, and if memory is short only the dump is lost.
  if (qz_lx_log_get_frame_level() < dump_level) return;
  const auto [width, height] = luma_of(*burst.lumas[0]).size();
  const plane_stack<uint16_t, 3> weights({width, height});
  if (!weights) return;
  weigh(burst, {0, 0, width, height}, tables, weights);
  for (int i = 0; i < 3; i++) {
    qz_lx_log_pgm_frame_16u_p1(dump_level, weights[i], luma_weight_bits - 8, {"luma_weight_%d", i});
  }
}

// What one worker needs for strips up to a size.
struct work_planes {
  explicit work_planes(ruk_size size) : weights(size), floats(size) {}
  explicit operator bool() const { return weights && floats; }

  plane_stack<uint16_t, 3> weights;
  plane_stack<float, 3> floats;
};

// The sum of detail * weight over the frames.
ruk_status blend_strip(const burst_pyramids& burst, ruk_rect strip,
                       const qz_lx_luma_weights& tables, const work_planes& work) {
  const ruk_size size = size_of(strip);
  const plane<float> sum = work.floats[0], a = work.floats[1], b = work.floats[2];
  weigh(burst, strip, tables, work.weights);
  // A worker uses its planes for one strip after another, and the products below are added to what
  // is there. Without this the previous strip would shine through.
  fill_plane(sum, 0);
  shared_status status;
  for (int i = 0; i < 3; i++) {
    const plane<int16_t> detail = part_of<int16_t>(burst.details[i], strip);
    const plane<uint16_t> weight = work.weights[i];
    status.report(ruk_convert_16s32f_c1(detail.data, detail.step, a.data, a.step, size));
    status.report(ruk_convert_16u32f_c1(weight.data, weight.step, b.data, b.step, size));
    status.report(
        ruk_add_product_32f_c1_ip(a.data, a.step, b.data, b.step, sum.data, sum.step, size));
  }
  // The sum replaces the first frame's details only after the loop has read them. Strips must not
  // overlap, or one would take another's blend for details.
  const plane<int16_t> blend = part_of<int16_t>(burst.details[0], strip);
  // The shift takes the 13 bits of the weights out again. Details of 40 and 10 with weights of
  // 4096 and 4095 sum to 204790, and divided by 8192 that is 25.
  status.report(ruk_convert_32f16s_c1_sfs(sum.data, sum.step, blend.data, blend.step, size,
                                          ruk_round_nearest_even, luma_weight_bits));
  // The weights may add up to more than 1, so a sum can exceed each of its details.
  const auto limit = [](int16_t detail) { return qz_lx_saturate(detail, largest_detail); };
  transform_plane(blend, limit, blend);
  return status.get();
}

ruk_status weight_blending_ruk(const burst_pyramids& burst, const qz_lx_luma_weights& tables) {
  // Strips have the full width and about `heavy_work` samples. A pyramid wider than that still
  // gets strips of one row.
  const ruk_size size = {burst.extent.width, std::max(heavy_work / burst.extent.width, 1)};
  const tile_grid strips = {burst.extent, size};
  shared_status status;
  // Each set of planes has the size of a full strip, and a lower one at the end uses just its
  // upper rows.
  const auto make = [&] { return work_planes(size); };
  const auto blend = [&](const work_planes& work, int i) {
    status.report(blend_strip(burst, strips[i], tables, work));
  };
  LX_CHECK(platform::all_or_none(strips.count(), make, blend), rukStsNoMemErr,
           QZ_LX_LUMA_BLEND_ENGINE_CPU, "Out of memory");
  LX_CHECK_KIT(status.get(), QZ_LX_LUMA_BLEND_ENGINE_CPU);
  return rukStsNoErr;
}

ruk_status weighted_blending(const burst_pyramids& burst, const qz_lx_luma_weights& tables) {
  const qz_frame& blend = *burst.details[0];
  // One strip rectangle is applied to all three pyramids, so a smaller one would be read beyond
  // its end.
  for (const owned_frame& pyramid : burst.details) {
    LX_CHECK(have_one_size(*pyramid, blend), rukStsBadArgErr, QZ_LX_LUMA_BLEND_ENGINE_CPU,
             "Invalid input arguments.");
  }
  dump_weights(burst, tables);
  return weight_blending_ruk(burst, tables);
}

}  // namespace

ruk_status qz_lx_luma_blend(std::span<const qz_frame, 3> inputs, int levels, int kernel_size,
                            int sharpening_levels, int sharpness, const qz_lx_luma_weights& tables,
                            const qz_frame& output) {
  burst_pyramids burst;
  // Relies on rukStsNoErr being zero: any other status ends the blend here.
  if (const ruk_status failure = build(inputs, levels, kernel_size, burst)) return failure;
  ruk_status status = weighted_blending(burst, tables);
  LX_CHECK(status == rukStsNoErr, status, QZ_LX_LUMA_BLEND_ENGINE_CPU, "Weighted blending failed.");

  const qz_frame& blend = *burst.details[0];
  // Must come before the reconstruction, as single levels can be scaled only while they are still
  // apart.
  status = qz_lx_sharpening_apply(blend, levels, kernel_size, sharpening_levels, sharpness);
  LX_CHECK(status == rukStsNoErr, status, QZ_LX_LUMA_BLEND_ENGINE_CPU,
           "Failed to apply sharpening.");
  status = qz_lx_reconstruct_laplacian_pyramid(blend, levels, kernel_size, output);
  LX_CHECK(status == rukStsNoErr, status, QZ_LX_LUMA_BLEND_ENGINE_CPU,
           "Laplacian pyramid reconstruction failed.");
  return rukStsNoErr;
}
