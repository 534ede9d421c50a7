// Thresholds that the signal of a touched node must exceed.
#pragma once
#include "sense/touch/contacts/rules.h"

constexpr s16 kMinPeakWhileBusy = 550;

inline bool tulvo_is_corner(const TouchGrid& grid, Node node) {
  return (node.row == 1 || node.row == grid.rows) && (node.column == 1 || node.column == grid.columns);
}

// Returns the threshold for a node. While much of the glass is active, the threshold is lower at the border, where a
// node only measures half of a finger. Otherwise it is higher in the corners, which have more noise.
inline s16 tulvo_node_threshold(const TouchGrid& grid, bool is_busy, Node node, s16 threshold) {
  constexpr s16 kMoreInCorner = 30;
  const bool is_corner = tulvo_is_corner(grid, node);
  if (!is_busy) return static_cast<s16>(threshold + (is_corner ? kMoreInCorner : 0));
  if (is_corner) return static_cast<s16>(static_cast<u16>(threshold) * 2 / 3);
  return static_cast<s16>(grid.is_outermost(node) ? static_cast<u16>(threshold) / 2 : threshold);
}
