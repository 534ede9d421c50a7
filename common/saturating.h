// A counter that stays at its largest value instead of starting again.
#pragma once
#include "common/types.h"

struct Saturating {
  u32 count = 0;

  void operator++() { count += count != ~u32{0}; }
  operator u32() const { return count; }
};
