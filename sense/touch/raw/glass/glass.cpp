#include "sense/touch/raw/glass/glass.h"

#include "common/reader.h"

namespace {
constexpr s32 kMicrometresPerUnit = 10;  // micrometres per unit of TouchPosition

// Returns the coordinate of an imaginary node beyond the sensor's border, from the last two nodes before the border.
s16 extrapolate_coordinate(s16 last, s16 before) { return static_cast<s16>(2 * last - before); }

void extrapolate_border_positions(TouchGrid& grid) {
  const s32 rows = grid.rows, columns = grid.columns;
  auto& at = grid.positions;
  for (s32 row = 1; row <= rows; ++row) {
    at[row][0] = {extrapolate_coordinate(at[row][1].x, at[row][2].x), at[row][1].y};
    at[row][columns + 1] = {extrapolate_coordinate(at[row][columns].x, at[row][columns - 1].x),
                            at[row][columns].y};
  }
  for (s32 column = 0; column <= columns + 1; ++column) {
    at[0][column] = {at[1][column].x, extrapolate_coordinate(at[1][column].y, at[2][column].y)};
    at[rows + 1][column] = {at[rows][column].x,
                            extrapolate_coordinate(at[rows][column].y, at[rows - 1][column].y)};
  }
}

// Returns the distance between the outermost nodes and the outermost positions that can be reported: about 69 % of
// `margin`, the distance between these nodes and the edge of the glass.
s32 touchable_margin_outside_nodes(s32 margin) { return static_cast<s16>(2 * margin) * 93 / 256 * 243 / 256; }
}  // namespace

std::optional<TouchGrid> parse_glass_description(std::span<const u8> description) {
  constexpr u32 kMaxNodes = 48;
  Reader reader(std::as_bytes(description));
  const auto head = reader.read<GlassDescription>();
  const u32 nodes = head.rows * u32{head.columns};
  if (head.rows < 2 || head.columns < 2 || head.rows > kGridRows - 2 || head.columns > kGridColumns - 2 ||
      nodes > kMaxNodes || reader.remaining() != nodes * sizeof(GlassNode))
    return std::nullopt;
  TouchGrid grid{.rows = head.rows, .columns = head.columns};
  grid.is_large = grid.rows >= 8;
  grid.for_each_node([&](Node node) {
    const auto place = reader.read<GlassNode>();
    grid.positions[node.row][node.column] = {static_cast<s16>(place.x / kMicrometresPerUnit),
                                             static_cast<s16>(place.y / kMicrometresPerUnit)};
  });
  extrapolate_border_positions(grid);
  const s16 top = grid.positions[1][grid.columns / 2].y,
            bottom = grid.positions[grid.rows][grid.columns / 2].y;
  const s16 left = grid.positions[grid.rows / 2][1].x, right = grid.positions[grid.rows / 2][grid.columns].x;
  grid.min_position = {
      static_cast<s16>(left - touchable_margin_outside_nodes(left - head.left / kMicrometresPerUnit)),
      static_cast<s16>(top - touchable_margin_outside_nodes(top - head.top / kMicrometresPerUnit))};
  grid.max_position = {
      static_cast<s16>(right + touchable_margin_outside_nodes(head.right / kMicrometresPerUnit - right)),
      static_cast<s16>(bottom + touchable_margin_outside_nodes(head.bottom / kMicrometresPerUnit - bottom))};
  return grid;
}
