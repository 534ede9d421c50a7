// Counters that stay at their maximum instead of wrapping around.
#pragma once
#include "common/types.h"

constexpr u32 saturating_add(u32 count, u32 more) { return more > ~count ? ~u32{0} : count + more; }

struct SaturatingCounter {
  u32 count = 0;

  void operator++() { count += count != ~u32{0}; }
  // For counters that keep a maximum. Returns by how much the counter has risen.
  u32 raise_to(u32 level) {
    const u32 rise = level > count ? level - count : 0;
    count += rise;
    return rise;
  }
  operator u32() const { return count; }
};
