/*
 * Condenses a signal image into the figures that the screening stages share. One pass over the
 * nodes adds up the outermost nodes, the ring beside them and the whole inside separately. The
 * flags are then derived from these totals.
 */
#include "sense/touch/screening/frame.h"

#include <algorithm>

ImageStatistics image_statistics(const TouchGrid& grid, const TouchImage& image) {
  constexpr s16 kTouchedThreshold = 20, kStrong = 101, kFinger = 500, kFullFinger = 440, kLargeInside = 600,
                kFaint = 84;
  constexpr s32 kManyOfColumn = 5, kLargeContact = 3;
  // Both start at the lowest s16, so that an image of negative values still yields its real
  // maximum.
  ImageStatistics figures{.largest = -32768, .largest_inside = -32768};
  s16 largest_on_border = -32768;
  s32 border = 0, beside = 0, inside = 0, strong_inside = 0;
  s32 columns[kGridColumns] = {};
  grid.for_each_node([&](Node node) {
    const s16 value = image[node];
    const bool is_touched = value > kTouchedThreshold;
    figures.largest = std::max(figures.largest, value);
    figures.touched += is_touched;
    columns[node.column] += is_touched && value < kFinger;
    if (grid.is_outermost(node)) {
      largest_on_border = std::max(largest_on_border, value);
      figures.touched_on_border += is_touched;
      border += value;
      return;
    }
    figures.largest_inside = std::max(figures.largest_inside, value);
    inside += value;
    strong_inside += value >= kStrong;
    if (node.row == 2 || node.row == grid.rows - 1 || node.column == 2 || node.column == grid.columns - 1)
      beside += value;
  });
  const auto is_side_touched = [&](s32 outermost, s32 next) {
    return (columns[outermost] > kManyOfColumn || columns[next] > kManyOfColumn) &&
           figures.largest < kFullFinger;
  };
  // These are plain sums over unequal numbers of nodes: on 8 by 6 nodes of value 10, 24 on the
  // border and 16 beside it give 240 - 160 = 80.
  figures.border_difference = border - beside;
  figures.mean_inside = inside / std::max((grid.rows - 2) * (grid.columns - 2), 1);
  figures.touches_left = is_side_touched(1, 2);
  figures.touches_right = is_side_touched(grid.columns, grid.columns - 1);
  figures.has_large_contact =
      figures.largest_inside > kLargeInside && largest_on_border < kFaint && strong_inside > kLargeContact;
  return figures;
}
