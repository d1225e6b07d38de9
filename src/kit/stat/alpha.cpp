// Alpha composition of images that have one alpha each.
#include "kit/stat/alpha.h"

#include "kit/core/checks.h"
#include "kit/core/rows.h"
#include "kit/stat/alpha_rules.h"

namespace LEVEL {

ruk_status ruk_alpha_comp_c_8u_c1(const uint8_t* src1, int src1Step, uint8_t alpha1,
                                  const uint8_t* src2, int src2Step, uint8_t alpha2, uint8_t* dst,
                                  int dstStep, ruk_size roi, ruk_alpha_type alphaType) {
  const rows first(src1, src1Step);
  rows second(src2, src2Step);
  const rows to(dst, dstStep);
  if (ruk_status status = check_images<steps::any>(roi, first, second, to)) return status;
  if (alphaType < ruk_alpha_over || alphaType > ruk_alpha_plus_premul) return rukStsAlphaTypeErr;

  const bool premultiplied = alphaType >= ruk_alpha_over_premul;
  const auto operation = ruk_alpha_type(alphaType % ruk_alpha_over_premul);
  if (!takes_second(operation)) second = first;  // or it would be read

  // Plus takes both colours whole, so its alphas can stand in for the shares.
  const bool alphas_are_shares = alphaType == ruk_alpha_plus;
  const shares share =
      alphas_are_shares ? shares{alpha1, alpha2} : shares_of(operation, alpha1, alpha2);
  if (premultiplied || alphas_are_shares) {
    const auto mix = [=](uint8_t a, uint8_t b) { return share.mix(a, b); };
    map(roi.width, roi.height, mix, to, first, second);
  } else {
    const auto premultiply_and_mix = [=](uint8_t a, uint8_t b) {
      return share.mix(scaled(a, alpha1), scaled(b, alpha2));
    };
    map(roi.width, roi.height, premultiply_and_mix, to, first, second);
  }
  return rukStsNoErr;
}

}  // namespace LEVEL
