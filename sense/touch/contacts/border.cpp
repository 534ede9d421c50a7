#include "sense/touch/contacts/border.h"

#include <algorithm>
#include <array>
#include <optional>
#include <span>

#include "sense/touch/contacts/blob_nodes.h"
#include "sense/touch/contacts/border_filter.h"

namespace {
constexpr auto kBorderFilterFor8Rows = border_filter<8, 6>(kBorderWeightsFor8Rows);
constexpr auto kBorderFilterFor7Rows = border_filter<7, 6>(kBorderWeightsFor7Rows);
constexpr auto kBorderFilterForSmallCleanGlass = border_filter<7, 6>(kBorderWeightsForSmallCleanGlass);
constexpr auto kBorderFilterForLargeCleanGlass = border_filter<7, 6>(kBorderWeightsForLargeCleanGlass);

// A node of the border, and the positions of the sensor values that its estimate depends on, as indices into the image.
struct BorderNodeLayout {
  BorderNode node;
  u8 first;          // index of the nearest sensor node
  s8 inward, along;  // index differences to the next node inward and to the next one along the border
};
template <s32 kRows, s32 kColumns>
constexpr auto border_node_layout() {
  std::array<BorderNodeLayout, border_length(kRows, kColumns)> places{};
  const auto number = [](Node node) { return node.row * static_cast<s32>(kGridColumns) + node.column; };
  for_each_border_node(kRows, kColumns, [&](u32 i, const BorderNode& node) {
    places[i] = {node, static_cast<u8>(number(node.at + node.inward())),
                 static_cast<s8>(number(node.inward())), static_cast<s8>(number(node.along))};
  });
  return places;
}
constexpr auto kBorderLayoutFor8Rows = border_node_layout<8, 6>();
constexpr auto kBorderLayoutFor7Rows = border_node_layout<7, 6>();

struct Border {
  std::span<const BorderNodeLayout> places;
  std::span<const BorderFilterRow> filter;
};
Border border_of(const TouchGrid& grid) {
  if (grid.columns != 6) return {};
  if (grid.rows == 8) return {kBorderLayoutFor8Rows, kBorderFilterFor8Rows};
  if (grid.rows == 7 && grid.is_clean)
    return {kBorderLayoutFor7Rows,
            grid.is_large ? kBorderFilterForLargeCleanGlass : kBorderFilterForSmallCleanGlass};
  if (grid.rows == 7) return {kBorderLayoutFor7Rows, kBorderFilterFor7Rows};
  return {};
}

struct NearbySensorValues {
  const s16* at;
  s32 first, second, third;  // the nearest three values, going inward

  NearbySensorValues(const TouchImage& image, const BorderNodeLayout& layout)
      : at(&image.values[0][0] + layout.first),
        first(at[0]),
        second(at[layout.inward]),
        third(at[2 * layout.inward]) {}
  // Extrapolates the values in a straight line.
  s16 extrapolated() const { return static_cast<s16>((7 * first - 2 * second - third) / 4); }
};

// Returns the response of an imaginary node beyond the sensor's border: a weighted sum of the values that the sensor
// has measured near it. The border filter then calculates the signals of all imaginary nodes from their responses. In
// the corners of a raw glass, the response has a lower limit.
s16 border_response(const TouchImage& image, const BorderNodeLayout& layout, bool is_clean) {
  const NearbySensorValues inside(image, layout);
  if (layout.node.position == BorderNode::corner) {
    const s16 corner = static_cast<s16>(6 * (inside.first - inside.second) + 2 * inside.third);
    return is_clean ? corner : std::max(corner, static_cast<s16>(4 * inside.first - 2 * inside.second));
  }
  const s32 behind = layout.node.position == BorderNode::after_corner ? 0 : inside.at[-layout.along];
  const s32 ahead = layout.node.position == BorderNode::before_corner ? 0 : inside.at[layout.along];
  return static_cast<s16>(12 * (inside.first - inside.second) + 4 * inside.third + 2 * (behind + ahead));
}

// Returns the sensor node that decides which blob an imaginary node beyond the sensor's border joins: the same blob as
// this sensor node, or none if it belongs to none. This is the nearest sensor node, unless a node beside it is stronger
// and belongs to no blob.
Node adjacent_sensor_node(const TouchImage& image, const TouchContacts& contacts, const BorderNode& node) {
  Node best = node.at + node.inward();
  if (node.position == BorderNode::corner) return best;
  const auto consider = [&](Node other) {
    if (image[other] > image[best] && contacts.blobs[kFreeNodes].nodes.contains(other)) best = other;
  };
  const Node first = best;
  if (node.position != BorderNode::after_corner) consider(first + -node.along);
  if (node.position != BorderNode::before_corner) consider(first + node.along);
  return best;
}

// The responses of all border nodes. Since the border is a ring, the list also begins with the last responses and ends
// with the first ones.
class BorderNodeResponses {
 public:
  BorderNodeResponses(const TouchImage& image, std::span<const BorderNodeLayout> places, bool is_clean) {
    float* const first = values_ + kFilterRadius;
    for (std::size_t i = 0; i < places.size(); ++i) first[i] = border_response(image, places[i], is_clean);
    std::copy_n(first + places.size() - kFilterRadius, kFilterRadius, values_);
    std::copy_n(first, kFilterRadius, first + places.size());
  }
  float filtered(const BorderFilterRow& filter, std::size_t node) const {
    float sum = 0;
    for (std::size_t i = 0; i < filter.size(); ++i) sum += filter[i] * values_[node + i];
    return sum;
  }

 private:
  float values_[kMaxBorderNodes + 2 * kFilterRadius];
};
}  // namespace

// Estimates the signal of the imaginary nodes beyond the sensor's border. As a first step, the signal is continued in a
// straight line beyond the border. Only if the result is positive somewhere, which is rare, the more expensive border
// filter is used.
void extrapolate_border(const TouchGrid& grid, TouchImage& image, TouchContacts& contacts) {
  const auto [places, filter] = border_of(grid);
  std::optional<BorderNodeResponses> responses;
  for (std::size_t i = 0; i < places.size(); ++i) {
    const s16 most = NearbySensorValues(image, places[i]).extrapolated();
    if (most <= 0) continue;
    if (!responses) responses.emplace(image, places, grid.is_clean);
    const s16 value =
        static_cast<s16>(std::min<s32>(static_cast<s32>(responses->filtered(filter[i], i)), most));
    if (value <= 0) continue;
    contacts.blobs[kFreeNodes].nodes.add(places[i].node.at);
    image[places[i].node.at] = value;
  }
}

void assign_border_nodes(const TouchGrid& grid, const TouchImage& image, TouchContacts& contacts) {
  for (const auto& [node, first, inward, along] : border_of(grid).places) {
    if (!contacts.blobs[kFreeNodes].nodes.contains(node.at)) continue;
    const u32 slot = find_slot(contacts, adjacent_sensor_node(image, contacts, node), kFirstBlob);
    if (slot) add_node(contacts, slot, node.at);
  }
}
