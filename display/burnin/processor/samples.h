// Samples of one colour from the wear history, for the whole panel or a part of it, with the functions that the
// statistics need.
#pragma once
#include <algorithm>

#include "common/types.h"

struct BicSamples {
  const u32* first;
  u32 width, height, stride;

  struct Range {
    u32 lowest, highest;
  };
  Range range() const;

  u64 size() const { return u64{width} * height; }
  template <typename Visit>
  void for_each(Visit visit) const {
    for (u32 y = 0; y < height; ++y) std::for_each_n(first + u64{y} * stride, width, visit);
  }
};

// Returns the sample at position `target` in ascending order; 1: the lowest sample. Reads the samples several times
// instead of copying and sorting them. `range` contains the lowest and the highest sample.
u32 bic_median_search(const BicSamples& samples, BicSamples::Range range, u64 target);
