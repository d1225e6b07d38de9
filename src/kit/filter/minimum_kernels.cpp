// The minimum kernels: both passes of the public filter, for elements that it does not have.
#include "kit/filter/least_of.h"

namespace LEVEL {
namespace {

template <class T>
void least_along(const T* src, T* ringRow, int n, int span, int step) {
  least_of<T>(n, rows(ringRow, 0)[0], rows(src, step * ptrdiff_t(sizeof(T))), span / step);
}

template <class T>
void least_down(const T* ring, int ringStride, T* dst, int n, int rows_in_ring) {
  least_of<T>(n, rows(dst, 0)[0], rows(ring, ringStride * ptrdiff_t(sizeof(T))), rows_in_ring);
}

template <class T>
void least_down_ac4(const T* ring, int ringStride, T* dst, int width, int rows_in_ring) {
  const rows result(dst, 0);
  for (int y = 0; y < rows_in_ring; y++) {
    const auto least = [=](T so_far, T value) { return y > 0 && so_far < value ? so_far : value; };
    map_elements<ac4>(ptrdiff_t(width) * 4, 1, least, result, rows<const T>(dst, 0),
                      rows(ring + y * ptrdiff_t(ringStride), 0));
  }
}

}  // namespace
}  // namespace LEVEL

#include "kit/filter/minimum_kernels.h"
