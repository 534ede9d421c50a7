// A colour's history, or a part of it, and what statistics want to know of it.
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

// The value of which `target` are not above it, found without a copy in a few walks. The range is that of the samples.
u32 bic_median_search(const BicSamples& samples, BicSamples::Range range, u64 target);
