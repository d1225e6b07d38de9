// How the sides of a pyramid shrink from level to level, and the record that holds them.
#include "kit/filter/pyramid.h"

#include <algorithm>

#include "kit/core/alloc.h"

namespace {

// From this side on, single precision no longer tells the products of neighbouring sides apart.
constexpr int side_limit = (1 << 24) - 32;

bool is_empty(ruk_size roi) { return roi.width <= 0 || roi.height <= 0; }
int longer_side(ruk_size roi) { return std::max(roi.width, roi.height); }
bool is_rate(float rate) { return rate > 1 && rate <= 10; }

ruk_status check(ruk_size roi, float rate) {
  if (is_empty(roi) || longer_side(roi) >= side_limit) return rukStsSizeErr;
  return is_rate(rate) ? rukStsNoErr : rukStsBadArgErr;
}

// The sides that shrink to `side`. Each such range begins where the one before it ends.
int largest_source(int side, float rate) { return std::max(side + 1, int(float(side) * rate)); }
int smallest_source(int side, float rate) {
  return side == 1 ? 1 : largest_source(side - 1, rate) + 1;
}

int shrunk(int side, float rate) {
  int guess = std::max(int(float(side) / rate + 0.5f), 1);
  while (side < smallest_source(guess, rate)) guess--;
  while (side > largest_source(guess, rate)) guess++;
  return guess;
}

ruk_size shrunk(ruk_size roi, float rate) {
  return {shrunk(roi.width, rate), shrunk(roi.height, rate)};
}

// A record with its arrays behind it, in one block. Each has an entry to spare.
ruk_pyramid* allocate(int top_level) {
  const int64_t entries = top_level + 2;
  const int64_t entry_size = sizeof(ruk_size) + sizeof(void*) + sizeof(double) + sizeof(int32_t);
  auto* const pyramid =
      static_cast<ruk_pyramid*>(ruk_aligned_malloc(sizeof(ruk_pyramid) + entries * entry_size));
  if (!pyramid) return nullptr;
  pyramid->levelRois = reinterpret_cast<ruk_size*>(pyramid + 1);
  pyramid->levelImages = reinterpret_cast<void**>(pyramid->levelRois + entries);
  pyramid->levelRates = reinterpret_cast<double*>(pyramid->levelImages + entries);
  pyramid->levelSteps = reinterpret_cast<int32_t*>(pyramid->levelRates + entries);
  pyramid->reserved = nullptr;
  pyramid->topLevel = top_level;
  return pyramid;
}

}  // namespace

ruk_status ruk_pyramid_init(ruk_pyramid** pyramid, int maxLevel, ruk_size roi, float rate) {
  if (!pyramid) return rukStsNullPtrErr;
  if (is_empty(roi)) return rukStsSizeErr;
  if (!is_rate(rate) || maxLevel <= 0) return rukStsBadArgErr;
  // There can be a level for each pixel of a side, and no block holds so many sizes.
  if (longer_side(roi) * int64_t(sizeof(ruk_size)) > INT32_MAX) return rukStsMemAllocErr;
  if (longer_side(roi) >= side_limit) return rukStsSizeErr;

  int top_level = 0;
  for (ruk_size size = roi; top_level < maxLevel && longer_side(size) > 1; top_level++) {
    size = shrunk(size, rate);
  }
  ruk_pyramid* const made = allocate(top_level);
  if (!made) return rukStsMemAllocErr;

  const double reduction = 1.0 / rate;
  for (int level = 0; level <= top_level; level++) {
    made->levelRois[level] = level == 0 ? roi : shrunk(made->levelRois[level - 1], rate);
    made->levelRates[level] = level == 0 ? 1 : made->levelRates[level - 1] * reduction;
    made->levelImages[level] = nullptr;
    made->levelSteps[level] = 0;
  }
  *pyramid = made;
  return rukStsNoErr;
}

ruk_status ruk_pyramid_free(ruk_pyramid* pyramid) {
  if (!pyramid) return rukStsNullPtrErr;
  ruk_vector_free(pyramid);
  return rukStsNoErr;
}

ruk_status ruk_pyramid_get_down_roi(ruk_size srcRoi, ruk_size* dstRoi, float rate) {
  if (!dstRoi) return rukStsNullPtrErr;
  if (ruk_status status = check(srcRoi, rate)) return status;
  *dstRoi = shrunk(srcRoi, rate);
  return rukStsNoErr;
}

ruk_status ruk_pyramid_get_up_roi(ruk_size roi, ruk_size* minSrc, ruk_size* maxSrc, float rate) {
  if (!minSrc || !maxSrc) return rukStsNullPtrErr;
  if (ruk_status status = check(roi, rate)) return status;
  *minSrc = {smallest_source(roi.width, rate), smallest_source(roi.height, rate)};
  *maxSrc = {largest_source(roi.width, rate), largest_source(roi.height, rate)};
  return rukStsNoErr;
}
