// Integer arithmetic for lengths and angles. A full turn is 65536.
#pragma once
#include <algorithm>
#include <cmath>

#include "sense/touch/contacts/grid.h"

inline u32 isqrt_u32(u32 value) { return static_cast<u32>(std::sqrt(static_cast<double>(value))); }

s16 tulvo_atan2_approx(s32 y, s32 x);

// Divides a sum that may exceed 32 bits. In that case, sum and divisor are first shifted right by the same number of
// bits.
constexpr s32 tulvo_div_scaled(s64 sum, s32 count) {
  const u32 used = 64 - static_cast<u32>(std::countl_zero(static_cast<u64>(sum < 0 ? ~sum : sum)));
  const u32 shift = used > 31 ? used - 31 : 0;
  const s32 divisor = shift < 32 ? count >> shift : 0;
  return divisor ? static_cast<s32>(sum >> shift) / divisor : 0;
}

inline s16 tulvo_vec_magnitude(TouchPosition a, TouchPosition b) {
  const s32 x = static_cast<s16>(b.x - a.x), y = static_cast<s16>(b.y - a.y);
  return static_cast<s16>(isqrt_u32(static_cast<u32>(x * x) + static_cast<u32>(y * y)));
}

// Returns a weight in 256ths: 256 up to `full`, 0 from `none` on, and a linear transition between them.
constexpr s32 ramp_down(s32 value, s32 full, s32 none) {
  if (value <= full) return 256;
  return value >= none ? 0 : 256 * (none - value) / (none - full);
}
constexpr s32 scale(s32 weight, s32 value) { return weight * value / 256; }
constexpr s32 blend(s32 weight, s32 value, s32 other) {
  return (weight * value + (256 - weight) * other) / 256;
}

enum EdgeFlags : u16 { kNearLeft = 0x100, kNearRight = 0x200, kNearBottom = 0x400, kNearTop = 0x800 };
// Returns the distance of a position from the nearest edge, negative outside the glass. `flags` receives the edges
// nearby.
s16 tulvo_edge_flags(const TouchGrid& grid, TouchPosition position, u16* flags = nullptr);
