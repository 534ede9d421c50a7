// Sorting and selection for small numbers of values.
#pragma once
#include <utility>

#include "hub/motion/core/log.h"
#include "hub/motion/maths/ring_buffer.h"

// Sorts by selection; the order of equal values can change. Note the order of the arguments: `before(a, b)` returns
// whether `b` belongs in front of `a`, not the reverse.
template <typename T, typename Before>
constexpr void QVR_selection_sort(std::span<T> values, Before before) {
  for (u32 i = 0; i < values.size(); ++i) {
    u32 best = i;
    for (u32 j = i + 1; j < values.size(); ++j)
      if (before(values[best], values[j])) best = j;
    std::swap(values[i], values[best]);
  }
}

// Returns the n-th smallest value, counted from 0, of at most 256 values.
float nth_smallest(std::span<const float> values, u32 n);

// These functions return the n-th smallest value of a ring, and its median. They change the order of the ring's values;
// pass a copy if the order matters.
template <u32 kCapacity>
float QVR_ring_get_nth(QVRRingBuffer<float, kCapacity>& ring, u32 n) {
  if (n >= ring.count()) {
    QVR_LOG("Get Nth, attempting to access invalid element");
    return 0;
  }
  for (u32 lo = 0, hi = ring.count() - 1; lo < hi;) {
    u32 p = lo;
    for (u32 i = lo; i < hi; ++i)
      if (ring.at(i) <= ring.at(hi)) std::swap(ring.at(i), ring.at(p++));
    std::swap(ring.at(hi), ring.at(p));
    if (p == n) break;
    if (p > n)
      hi = p - 1;
    else
      lo = p + 1;
  }
  return ring.at(n);
}

template <u32 kCapacity>
float QVR_ring_median(QVRRingBuffer<float, kCapacity>& ring) {
  const u32 count = ring.count();
  if (count <= 1) return count ? ring.at(0) : 0;
  const float upper = QVR_ring_get_nth(ring, count / 2);
  return count % 2 ? upper : (upper + QVR_ring_get_nth(ring, count / 2 - 1)) / 2;
}

template <u32 kCapacity>
float QVR_ring_median_last8(const QVRRingBuffer<float, kCapacity>& ring) {
  QVRRingBuffer<float, 8> newest;
  for (u32 i = ring.count() > 8 ? ring.count() - 8 : 0; i < ring.count(); ++i) newest.push(ring.at(i));
  return QVR_ring_median(newest);
}
