// Alpha composition. Every operator is the sum of the two premultiplied colours, each with a share
// that the other's alpha decides.
#include "kit/stat/alpha.h"

#include "kit/core/checks.h"
#include "kit/core/level.h"
#include "kit/core/rounding.h"
#include "kit/core/rows.h"

namespace LEVEL {
namespace {

constexpr uint8_t opaque = 255;

// colour * alpha / 255, rounded down: `opaque` changes nothing.
uint16_t scaled(uint16_t colour, uint8_t alpha) { return uint16_t(colour * alpha) / opaque; }

// How much of each source the result takes, out of 255.
struct shares {
  uint8_t first, second;

  uint8_t mix(uint16_t colour1, uint16_t colour2) const {
    return min<int16_t>(scaled(colour1, first) + scaled(colour2, second), highest<uint8_t>);
  }
};

shares shares_of(ruk_alpha_type operation, uint8_t alpha1, uint8_t alpha2) {
  const uint8_t beside1 = opaque - alpha1;
  const uint8_t beside2 = opaque - alpha2;
  switch (operation) {
    case ruk_alpha_over:
      return {opaque, beside1};
    case ruk_alpha_in:
      return {alpha2, 0};
    case ruk_alpha_out:
      return {beside2, 0};
    case ruk_alpha_atop:
      return {alpha2, beside1};
    case ruk_alpha_xor:
      return {beside2, beside1};
    default:
      return {opaque, opaque};
  }
}

}  // namespace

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
  if (operation == ruk_alpha_in || operation == ruk_alpha_out) second = first;  // it has no share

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
