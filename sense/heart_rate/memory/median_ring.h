// The median of the latest values, which are stored in the heart-rate algorithms' own memory (alg_arena.h).
#pragma once
#include "common/types.h"

struct median_ring;

median_ring* median_ring_create(u8 n);  // null: the arena is full
void median_ring_free(median_ring* ring);
void median_ring_clear(median_ring* ring);
float median_ring_push(median_ring* ring, float value);  // returns the median
float median_ring_value(const median_ring* ring);
bool median_ring_is_full(const median_ring* ring);

// Medians of three axes.
struct AxisMedians {
  static constexpr u8 kWindowLength = 16;
  median_ring* axes[3];

  bool create();
  void clear();
  void push(const float (&values)[3]);
  bool is_full() const { return median_ring_is_full(axes[0]); }
  float value(u32 axis) const { return median_ring_value(axes[axis]); }
};
