#include "sense/touch/contacts/border.h"

#include <algorithm>
#include <span>

#include "sense/touch/contacts/blob_nodes.h"
#include "sense/touch/contacts/border_filter.h"

namespace {
constexpr auto kFilterOf8Rows = border_filter<8, 6>(kWeightsOf8Rows);
constexpr auto kFilterOf7Rows = border_filter<7, 6>(kWeightsOf7Rows);

std::span<const BorderFilterRow> filter_for(const TouchGrid& grid) {
  if (grid.columns != 6) return {};
  if (grid.rows == 8) return kFilterOf8Rows;
  if (grid.rows == 7) return kFilterOf7Rows;
  return {};
}

struct Inside {
  s32 first, second, third;  // values on the way inward

  Inside(const TouchImage& image, const BorderNode& node) {
    const Node in = node.inward(), one = node.at + in, two = one + in;
    first = image[one], second = image[two], third = image[two + in];
  }
  // How the values go on in a straight line.
  s16 continued() const { return static_cast<s16>((7 * first - 2 * second - third) / 4); }
};

s16 response(const TouchImage& image, const BorderNode& node) {
  const Inside inside(image, node);
  if (node.place == BorderNode::corner)
    return std::max(static_cast<s16>(6 * (inside.first - inside.second) + 2 * inside.third),
                    static_cast<s16>(4 * inside.first - 2 * inside.second));
  const Node first = node.at + node.inward();
  const s32 behind = node.place == BorderNode::after_corner ? 0 : image[first + -node.along];
  const s32 ahead = node.place == BorderNode::before_corner ? 0 : image[first + node.along];
  return static_cast<s16>(12 * (inside.first - inside.second) + 4 * inside.third + 2 * (behind + ahead));
}

// Whose blob an imagined node joins: the one of the node inside, or of a stronger one beside that, if it is still free. Then
// there is none.
Node neighbour(const TouchImage& image, const TouchContacts& contacts, const BorderNode& node) {
  Node best = node.at + node.inward();
  if (node.place == BorderNode::corner) return best;
  const auto consider = [&](Node other) {
    if (image[other] > image[best] && contacts.blobs[kFreeNodes].nodes.has(other)) best = other;
  };
  const Node first = best;
  if (node.place != BorderNode::after_corner) consider(first + -node.along);
  if (node.place != BorderNode::before_corner) consider(first + node.along);
  return best;
}

}  // namespace

void imagine_border(const TouchGrid& grid, TouchImage& image, TouchContacts& contacts) {
  const std::span filter = filter_for(grid);
  const u32 length = static_cast<u32>(filter.size());
  if (!length) return;
  float responses[kMostBorderNodes + 2 * kFilterReach];  // its ends are repeated on the other side
  walk_border(grid.rows, grid.columns,
              [&](u32 i, const BorderNode& node) { responses[i + kFilterReach] = response(image, node); });
  std::copy_n(responses + length, kFilterReach, responses);
  std::copy_n(responses + kFilterReach, kFilterReach, responses + kFilterReach + length);
  walk_border(grid.rows, grid.columns, [&](u32 i, const BorderNode& node) {
    float sum = 0;
    for (u32 j = 0; j < filter[i].size(); ++j) sum += filter[i][j] * responses[i + j];
    const s16 value = static_cast<s16>(std::min<s32>(static_cast<s32>(sum), Inside(image, node).continued()));
    if (value <= 0) return;
    contacts.blobs[kFreeNodes].nodes.add(node.at);
    image[node.at] = value;
  });
}

void assign_border(const TouchGrid& grid, const TouchImage& image, TouchContacts& contacts) {
  walk_border(grid.rows, grid.columns, [&](u32, const BorderNode& node) {
    if (!contacts.blobs[kFreeNodes].nodes.has(node.at)) return;
    const u32 slot = slot_of(contacts, neighbour(image, contacts, node), kFirstBlob);
    if (slot) add_node(contacts, slot, node.at);
  });
}
