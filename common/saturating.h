// Counters that stay at their maximum instead of wrapping around.
#pragma once
#include "common/types.h"

constexpr u32 saturating_add(u32 count, u32 more) { return more > ~count ? ~u32{0} : count + more; }

struct Saturating {
  u32 count = 0;

  void operator++() { count += count != ~u32{0}; }
  void rise_to(u32 level) { count = level > count ? level : count; }  // for counters that keep a maximum
  operator u32() const { return count; }
};
