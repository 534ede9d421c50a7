// Estimates the values of imaginary nodes beyond the border of the touch sensor, since a finger at the edge is partly
// outside the sensor. For each imaginary node, the caller calculates a response: a weighted sum of the values that the
// sensor has measured near the node. The filter assumes that this response equals another weighted sum: that of the
// unknown values of the node and of the imaginary nodes beside it. This results in one linear equation for each node.
// The filter solves these equations, i.e. it calculates the unknown values from the responses. It is created at compile
// time, once for each size of sensor.
#pragma once
#include <array>

#include "sense/touch/contacts/border_walk.h"

// The weight of an imaginary node's own value in the equation for its response. It depends on the node's place.
struct BorderWeights {
  // `straight` applies to nodes to the left and right of the sensor, `along_ends` to those above and below it.
  double straight, along_ends;
  double beside_top_corner, beside_bottom_corner, corner;
};
constexpr BorderWeights kBorderWeightsFor8Rows{20, 20, 16, 12, 12},
    kBorderWeightsFor7Rows{20, 25, 15, 15, 14}, kBorderWeightsForSmallCleanGlass{17, 17, 17, 17, 17},
    kBorderWeightsForLargeCleanGlass{20, 20, 20, 20, 20};

constexpr u32 kFilterRadius = 4;  // number of nodes on either side that influence a node
using BorderFilterRow = std::array<float, 2 * kFilterRadius + 1>;

template <std::size_t kLength>
using BorderFitEquations = std::array<std::array<double, kLength>, kLength>;

template <s32 kRows, s32 kColumns>
constexpr auto border_equations(const BorderWeights& weights) {
  constexpr std::size_t kLength = border_length(kRows, kColumns);
  BorderFitEquations<kLength> equations{};
  for_each_border_node(kRows, kColumns, [&](u32 i, BorderNode node) {
    const bool is_top = node.at.row <= 1, is_side = node.along.row != 0;
    const auto influence = [&](s32 steps, double weight) {
      equations[i][(i + kLength + static_cast<std::size_t>(steps)) % kLength] = -weight;
    };
    influence(-1, node.position == BorderNode::corner ? 4 : 2);
    influence(1, node.position == BorderNode::corner ? 4 : 2);
    switch (node.position) {
      case BorderNode::straight: equations[i][i] = is_side ? weights.straight : weights.along_ends; break;
      case BorderNode::corner: equations[i][i] = weights.corner; break;
      case BorderNode::before_corner: influence(-2, 2); [[fallthrough]];
      case BorderNode::after_corner:
        equations[i][i] = is_top ? weights.beside_top_corner : weights.beside_bottom_corner;
    }
    if (node.position == BorderNode::after_corner) influence(2, 2);
  });
  return equations;
}

// Inverts the matrix by Gauss-Jordan elimination. The diagonal is dominant, so no pivoting is necessary.
template <std::size_t kLength>
constexpr BorderFitEquations<kLength> inverse(BorderFitEquations<kLength> equations) {
  BorderFitEquations<kLength> result{};
  for (u32 i = 0; i < kLength; ++i) result[i][i] = 1;
  for (u32 pivot = 0; pivot < kLength; ++pivot) {
    const double scale = 1 / equations[pivot][pivot];
    for (u32 column = 0; column < kLength; ++column) {
      equations[pivot][column] *= scale;
      result[pivot][column] *= scale;
    }
    for (u32 row = 0; row < kLength; ++row) {
      const double factor = equations[row][pivot];
      if (row == pivot || factor == 0) continue;
      for (u32 column = 0; column < kLength; ++column) {
        equations[row][column] -= factor * equations[pivot][column];
        result[row][column] -= factor * result[pivot][column];
      }
    }
  }
  return result;
}

// Returns a row of weights for each imaginary node beyond the sensor's border. The node's value is the weighted sum of
// its own response (see above) and those of the nearest imaginary nodes. Tiny weights are replaced by 0.
template <s32 kRows, s32 kColumns>
constexpr auto border_filter(const BorderWeights& weights) {
  constexpr double kNothing = 0.0005;
  constexpr std::size_t kLength = border_length(kRows, kColumns);
  const auto solved = inverse(border_equations<kRows, kColumns>(weights));
  std::array<BorderFilterRow, kLength> filter{};
  for (u32 i = 0; i < kLength; ++i)
    for (u32 j = 0; j < filter[i].size(); ++j) {
      const double weight = solved[i][(i + kLength + j - kFilterRadius) % kLength];
      filter[i][j] = static_cast<float>(weight < kNothing ? 0 : weight);
    }
  return filter;
}
