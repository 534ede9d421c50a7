#include "sense/touch/contacts/geometry.h"

s16 tulvo_atan2_approx(s32 y, s32 x) {
  if (!x && !y) return 0;
  constexpr s32 kEighth = 8192;
  const s32 height = std::abs(y);
  const s32 ratio = x >= 0 ? (x - height) * 256 / (x + height) : (x + height) * 256 / (height - x);
  const s32 bend = 2047 * ratio / 256 * ratio / 256 * ratio / 256, slope = 10239 * ratio / -256;
  const s32 angle = (x >= 0 ? kEighth : 3 * kEighth) + bend + slope;
  return static_cast<s16>(y < 0 ? -angle : angle);
}

s16 tulvo_edge_flags(const TouchGrid& grid, TouchPosition position, u16* flags) {
  constexpr s16 kFarOutside = -40;
  const s32 left = position.x - grid.min_position.x, right = grid.max_position.x - position.x;
  const s32 top = position.y - grid.min_position.y, bottom = grid.max_position.y - position.y;
  const s16 x = static_cast<s16>(std::min(left, right)), y = static_cast<s16>(std::min(top, bottom));
  if (flags) {
    const u32 side = right < left ? kNearRight : kNearLeft, end = top < bottom ? kNearTop : kNearBottom;
    const bool is_beyond_corner = x < kFarOutside && y < kFarOutside;
    const u32 nearest = x < y ? side : end;
    *flags = static_cast<u16>(*flags | (is_beyond_corner ? side | end : nearest));
  }
  return std::min(x, y);
}
