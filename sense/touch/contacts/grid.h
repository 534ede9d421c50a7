// The glass as a grid of nodes, each of which measures how close a finger is. The sensor's nodes are surrounded by a
// ring of estimated nodes: row 0, column 0, and the ones after the last row and column.
#pragma once
#include <algorithm>
#include <bit>

#include "common/types.h"

constexpr u32 kGridRows = 10, kGridColumns = 8;  // maximum size, including the ring

struct Node {
  s32 row, column;

  constexpr Node operator+(Node by) const { return {row + by.row, column + by.column}; }
  constexpr Node operator-() const { return {-row, -column}; }
  bool operator==(const Node&) const = default;
};

// The values of all nodes in one frame.
struct TouchImage {
  s16 values[kGridRows][kGridColumns] = {};

  s16& operator[](Node node) { return values[node.row][node.column]; }
  s16 operator[](Node node) const { return values[node.row][node.column]; }
};

struct NodeSet {
  u16 rows[kGridRows];  // a bit for each column

  bool contains(Node node) const { return rows[node.row] >> node.column & 1; }
  void add(Node node) { rows[node.row] = static_cast<u16>(rows[node.row] | 1 << node.column); }
  void remove(Node node) { rows[node.row] = static_cast<u16>(rows[node.row] & ~(1 << node.column)); }

  // Visits the nodes row by row. `visit` may remove the node.
  template <typename Visit>
  void for_each(Visit visit) const {
    for (Node node{0, 0}; node.row < static_cast<s32>(kGridRows); ++node.row)
      for (u32 columns = rows[node.row]; columns; columns &= columns - 1) {
        node.column = std::countr_zero(columns);
        visit(node);
      }
  }
};

// The distance from the first node, in hundredths of a millimetre.
struct TouchPosition {
  s16 x, y;
  bool operator==(const TouchPosition&) const = default;
};

struct TouchGrid {
  s32 rows = 0, columns = 0;  // size of the sensor
  TouchPosition positions[kGridRows][kGridColumns] = {};
  TouchPosition min_position = {}, max_position = {};  // limits of the reported positions
  bool is_large = false;  // whether the sensor has the larger one of its two possible sizes
  bool is_clean = false;  // whether the controller has already removed everything except touches

  TouchPosition position(Node node) const { return positions[node.row][node.column]; }
  bool is_outermost(Node node) const {
    return node.row <= 1 || node.row >= rows || node.column <= 1 || node.column >= columns;
  }

  // Visits the sensor's nodes row by row.
  template <typename Visit>
  void for_each_node(Visit visit) const {
    for (Node node{1, 1}; node.row <= rows; ++node.row)
      for (node.column = 1; node.column <= columns; ++node.column) visit(node);
  }
  // Visits the outermost nodes of the sensor, but not the ring of estimated nodes around them. Corners are visited
  // twice.
  template <typename Visit>
  void for_each_outermost_node(Visit visit) const {
    for (s32 column = 1; column <= columns; ++column) visit(Node{1, column}), visit(Node{rows, column});
    for (s32 row = 1; row <= rows; ++row) visit(Node{row, 1}), visit(Node{row, columns});
  }
};

// Creates an image from values that are stored row by row.
inline TouchImage image_of(const TouchGrid& grid, const s16* values) {
  TouchImage image;
  for (s32 row = 1; row <= grid.rows; ++row, values += grid.columns)
    std::copy_n(values, grid.columns, &image.values[row][1]);
  return image;
}
