// The size of the box filter's work buffer. It must stay: callers know it, and where the areas lie
// decides the order in which sums that round are added.
#include "kit/filter/box.h"

namespace {

// A side of the region with all that the mask reaches beyond it.
int64_t grown(int side, int mask_side) { return int64_t(side) + mask_side - 1; }

// The lines under the masks of the pixels whose masks leave the region on the right or below.
int64_t strip_depth(int mask_side) { return grown(mask_side / 2, mask_side); }

}  // namespace

void ruk_filter_box_border_buffer_plan(ruk_size roi, ruk_size maskSize, ruk_data_type,
                                       int numChannels, ruk_box_buffer_plan* plan) {
  const int64_t width = grown(roi.width, maskSize.width);
  const int64_t height = grown(roi.height, maskSize.height);
  const int64_t pixel_size = int64_t(sizeof(float)) * numChannels;
  const int64_t strips =
      strip_depth(maskSize.height) * width + strip_depth(maskSize.width) * height;
  plan->edgeStripBytes = 2 * strips * pixel_size;
  plan->columnSumBytes = (width + 2) * sizeof(float) * (numChannels > 1 ? 4 : 1);
  plan->borderedCopyBytes = width * height * pixel_size;
  plan->rowPointerBytes = ((maskSize.height - 1) / 2 + 1) * sizeof(void*);
}

ruk_status ruk_filter_box_border_get_buffer_size(ruk_size roi, ruk_size maskSize,
                                                 ruk_data_type dataType, int numChannels,
                                                 int* bufferSize) {
  if (!bufferSize) return rukStsNullPtrErr;
  if (roi.width <= 0 || roi.height <= 0) return rukStsSizeErr;
  if (maskSize.width <= 0 || maskSize.height <= 0) return rukStsMaskSizeErr;
  if (dataType != ruk_8u && dataType != ruk_16u && dataType != ruk_16s && dataType != ruk_32f) {
    return rukStsDataTypeErr;
  }
  if (numChannels != 1 && numChannels != 3 && numChannels != 4) return rukStsNumChannelsErr;
  // The plan for so many pixels could overflow even 64 bits.
  if (grown(roi.width, maskSize.width) > INT32_MAX / grown(roi.height, maskSize.height)) {
    return rukStsSizeErr;
  }

  ruk_box_buffer_plan plan;
  ruk_filter_box_border_buffer_plan(roi, maskSize, dataType, numChannels, &plan);
  const int64_t total =
      plan.edgeStripBytes + plan.columnSumBytes + plan.borderedCopyBytes + plan.rowPointerBytes;
  if (total > INT32_MAX) return rukStsSizeErr;
  *bufferSize = int(total);
  return rukStsNoErr;
}
