#include "sense/heart_rate/memory/median_ring.h"

#include <algorithm>

#include "sense/heart_rate/memory/alg_arena.h"

// Holds the values in the order of their arrival. `order` contains their positions, sorted by value.
struct alignas(float) median_ring {
  u8 length, count, next;
  float* values() { return reinterpret_cast<float*>(this + 1); }
  const float* values() const { return reinterpret_cast<const float*>(this + 1); }
  u8* order() { return reinterpret_cast<u8*>(values() + length); }
  const u8* order() const { return reinterpret_cast<const u8*>(values() + length); }
};

median_ring* median_ring_create(u8 n) {
  void* const memory = alg_arena_calloc(1, sizeof(median_ring) + n * (sizeof(float) + 1));
  median_ring* const ring = static_cast<median_ring*>(memory);
  if (ring) ring->length = n;
  return ring;
}

void median_ring_free(median_ring* ring) { alg_arena_free(ring); }
void median_ring_clear(median_ring* ring) { ring->count = ring->next = 0; }
bool median_ring_is_full(const median_ring* ring) { return ring->count == ring->length; }

float median_ring_push(median_ring* ring, float value) {
  u8* const order = ring->order();
  if (median_ring_is_full(ring)) {
    u8* const oldest = std::find(order, order + ring->count, ring->next);
    std::copy(oldest + 1, order + ring->count--, oldest);
  }
  u8* const end = order + ring->count;
  u8* const place = std::find_if(order, end, [&](u8 at) { return ring->values()[at] > value; });
  std::copy_backward(place, end, end + 1);
  *place = ring->next;
  ring->values()[ring->next] = value;
  ++ring->count;
  ring->next = ring->next + 1 == ring->length ? 0 : ring->next + 1;
  return median_ring_value(ring);
}

float median_ring_value(const median_ring* ring) {
  if (!ring->count) return 0;
  const u32 upper = std::min((ring->count + 1) / 2, ring->count - 1), lower = (ring->count + 1) / 2 - 1;
  const auto value = [&](u32 position) { return ring->values()[ring->order()[position]]; };
  return ring->length % 2 ? value(lower) : (value(lower) + value(upper)) * 0.5f;
}

bool AxisMedians::create() {
  for (median_ring*& axis : axes) axis = median_ring_create(kWindowLength);
  return axes[2];
}
void AxisMedians::clear() {
  for (median_ring* const axis : axes) median_ring_clear(axis);
}
void AxisMedians::push(const float (&values)[3]) {
  for (u32 i = 0; i < 3; ++i) median_ring_push(axes[i], values[i]);
}
