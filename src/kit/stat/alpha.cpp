// Alpha composition of images that have one alpha each.
#include "kit/stat/alpha.h"

#include "kit/core/checks.h"
#include "kit/core/rows.h"
#include "kit/stat/alpha_rules.h"

namespace LEVEL {
namespace {

// As map, for pairs of pixels as the halves of a word. Single ones would be widened, for which the
// compiler takes more shuffles than a processor does at once.
template <class Rule>
void map_pairs(ruk_size roi, Rule rule, rows<uint8_t> dst, rows<const uint8_t> src1,
               rows<const uint8_t> src2) {
  const auto rule_of_pair = [=](uint16_t a, uint16_t b) {
    return uint16_t(rule(a & 0xFF, b & 0xFF) | rule(a >> 8, b >> 8) << 8);
  };
  const auto row = [=](ptrdiff_t length, element<uint8_t>* to, const element<uint8_t>* a,
                       const element<uint8_t>* b) {
    map(length / 2, 1, rule_of_pair, rows(reinterpret_cast<uint16_t*>(to), 0),
        rows(reinterpret_cast<const uint16_t*>(a), 0),
        rows(reinterpret_cast<const uint16_t*>(b), 0));
    const ptrdiff_t last = length - 1;
    if (length % 2 == 1) to[last] = rule(a[last], b[last]);
  };
  each_row(roi.width, roi.height, row, dst, src1, src2);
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
  if (!takes_second(operation)) second = first;  // or it would be read

  // Plus takes both colours whole, so its alphas can stand in for the shares.
  const bool alphas_are_shares = alphaType == ruk_alpha_plus;
  const shares share =
      alphas_are_shares ? shares{alpha1, alpha2} : shares_of(operation, alpha1, alpha2);
  if (premultiplied || alphas_are_shares) {
    const auto mix = [=](uint8_t a, uint8_t b) { return share.mix(a, b); };
    map_pairs(roi, mix, to, first, second);
  } else {
    const auto premultiply_and_mix = [=](uint8_t a, uint8_t b) {
      return share.mix(scaled(a, alpha1), scaled(b, alpha2));
    };
    map_pairs(roi, premultiply_and_mix, to, first, second);
  }
  return rukStsNoErr;
}

}  // namespace LEVEL
