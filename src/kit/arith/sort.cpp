// The sort of floats, a quicksort. Its steps decide the order in which -0 and +0 end up, which the
// standard library's sort would leave open.
#include <algorithm>
#include <cmath>
#include <cstddef>
#include <utility>

#include "kit/arith/floats.h"

namespace {

// From `first` to `last`, both included.
struct range {
  float* first;
  float* last;

  ptrdiff_t size() const { return last - first + 1; }
};

void order(float& a, float& b) {
  if (a > b) std::swap(a, b);
}

// Splits a range at the median of three. What lies between the two parts equals that median.
std::pair<range, range> split(range all) {
  float* const middle = all.first + all.size() / 2;
  order(*all.first, *all.last);
  order(*middle, *all.last);
  order(*all.first, *middle);
  const float pivot = *middle;

  float* up = all.first + 1;
  float* down = all.last;
  while (true) {
    while (up < down && *up <= pivot) up++;
    while (up < down && pivot < *down) down--;
    if (up >= down) break;
    std::swap(*up++, *down--);
  }
  while (up > all.first && *up >= pivot) up--;
  while (down < all.last && *down <= pivot) down++;
  return {{all.first, up}, {down, all.last}};
}

// Calls itself for the shorter part only, so never more than 31 deep.
void sort(range rest) {
  constexpr int few = 9;
  while (rest.size() > few) {
    auto [shorter, longer] = split(rest);
    if (shorter.size() > longer.size()) std::swap(shorter, longer);
    sort(shorter);
    rest = longer;
  }
  for (; rest.size() > 1; rest.last--) {
    std::iter_swap(std::max_element(rest.first, rest.last + 1), rest.last);
  }
}

}  // namespace

ruk_status ruk_sort_ascend_32f_ip(float* srcDst, int len) {
  if (!srcDst) return rukStsNullPtrErr;
  if (len <= 0) return rukStsSizeErr;
  // A NaN compares with no pivot, and a split could leave its range as long as it was.
  float* const nans = std::partition(srcDst, srcDst + len, [](float x) { return !std::isnan(x); });
  if (nans != srcDst) sort({srcDst, nans - 1});
  return rukStsNoErr;
}
