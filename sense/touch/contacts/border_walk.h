// Visits the ring of imaginary nodes around the touch sensor clockwise. They are just outside its outermost nodes.
#pragma once
#include "sense/touch/contacts/grid.h"

constexpr u32 kMaxBorderNodes = 2 * (kGridRows + kGridColumns) - 4;

struct BorderNode {
  enum Position : u8 { straight, before_corner, corner, after_corner };

  Node at, along;  // `along` is the direction of the walk
  Position position;

  // Returns the step towards the sensor.
  constexpr Node inward() const {
    const Node straight_in{along.column, -along.row};
    return position == corner ? straight_in + -along : straight_in;
  }
};

constexpr u32 border_length(s32 rows, s32 columns) { return 2 * static_cast<u32>(rows + columns) + 4; }

template <typename Visit>
constexpr void for_each_border_node(s32 rows, s32 columns, Visit visit) {
  const auto is_corner = [&](Node node) {
    return (node.row == 0 || node.row == rows + 1) && (node.column == 0 || node.column == columns + 1);
  };
  BorderNode node{.at = {0, 3}, .along = {0, 1}, .position = BorderNode::straight};
  for (u32 i = 0; i < border_length(rows, columns); ++i) {
    node.position = BorderNode::straight;
    if (is_corner(node.at))
      node.position = BorderNode::corner;
    else if (is_corner(node.at + node.along))
      node.position = BorderNode::before_corner;
    else if (is_corner(node.at + -node.along))
      node.position = BorderNode::after_corner;
    visit(i, node);
    if (node.position == BorderNode::corner) node.along = {node.along.column, -node.along.row};
    node.at = node.at + node.along;
  }
}
