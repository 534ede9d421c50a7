// A ring buffer of the last values, the oldest first, with statistics.
#pragma once
#include <algorithm>
#include <concepts>

#include "common/value_ring.h"
#include "hub/motion/maths/vector.h"

template <typename T, u32 kCapacity>
class QVRRingBuffer : public ValueRing<T, kCapacity> {
 public:
  constexpr const T& at(u32 i) const { return (*this)[i]; }
  constexpr T& at(u32 i) { return (*this)[i]; }
  using ValueRing<T, kCapacity>::count;

  constexpr u32 total() const {
    u32 total = 0;
    for (u32 i = 0; i < count(); ++i) total += at(i);
    return total;
  }

  // These functions compute statistics of the elements from `a` up to, but not including, `b`.
  constexpr T sum(u32 a, u32 b) const {
    T sum{};
    for (u32 i = a; i < b; ++i) sum = sum + at(i);
    return sum;
  }
  constexpr T mean(u32 a, u32 b) const { return sum(a, b) / static_cast<float>(b - a); }
  constexpr T mean() const { return mean(0, count()); }

  // These functions are for rings of vectors, and compute statistics of each axis. If several elements are equal, the
  // search functions return the earliest.
  constexpr Vector3 variance(u32 a, u32 b) const requires std::same_as<T, Vector3> {
    const Vector3 centre = mean(a, b);
    Vector3 sum;
    for (u32 i = a; i < b; ++i) {
      const Vector3 d = at(i) - centre;
      sum += {d.x * d.x, d.y * d.y, d.z * d.z};
    }
    return sum / static_cast<float>(b - a);
  }
  constexpr Vector3 variance() const requires std::same_as<T, Vector3> { return variance(0, count()); }
  constexpr u32 argMax(u32 axis, u32 a, u32 b) const requires std::same_as<T, Vector3> {
    u32 best = a;
    for (u32 i = a + 1; i < b; ++i)
      if (at(i)[axis] > at(best)[axis]) best = i;
    return best;
  }
  constexpr u32 argMax(u32 axis, u32 a) const requires std::same_as<T, Vector3> {
    return argMax(axis, a, count());
  }
  constexpr float maxOnAxis(u32 axis) const requires std::same_as<T, Vector3> {
    return at(argMax(axis, 0))[axis];
  }
  constexpr float minOnAxis(u32 axis) const requires std::same_as<T, Vector3> {
    float least = at(0)[axis];
    for (u32 i = 1; i < count(); ++i) least = std::min(least, at(i)[axis]);
    return least;
  }

  // These functions are for rings of numbers. They compute statistics of `n` elements from `a` on, or of all elements
  // from `a` on.
  constexpr float meanRange(u32 a, u32 n) const requires std::same_as<T, float> {
    return n ? mean(a, a + n) : 0;
  }
  constexpr float meanSquaredDeviation(u32 a, u32 n, float from) const requires std::same_as<T, float> {
    float sum = 0;
    for (u32 i = a; i < a + n; ++i) sum += (at(i) - from) * (at(i) - from);
    return sum / static_cast<float>(n);
  }
  constexpr float minFrom(u32 a) const requires std::same_as<T, float> {
    float least = at(a);
    for (u32 i = a + 1; i < count(); ++i) least = std::min(least, at(i));
    return least;
  }
  constexpr float maxFrom(u32 a) const requires std::same_as<T, float> {
    float most = at(a);
    for (u32 i = a + 1; i < count(); ++i) most = std::max(most, at(i));
    return most;
  }
};
