#include "sense/touch/contacts/blobs.h"

#include <algorithm>
#include <cstring>

#include "sense/touch/contacts/blob_nodes.h"
#include "sense/touch/contacts/geometry.h"
#include "sense/touch/contacts/thresholds.h"

namespace {
// A row of the touch sensor's nodes, which the core processes with one vector instruction per operation.
using NodeRow [[gnu::vector_size(kGridColumns * sizeof(s16))]] = u16;
using SignedNodeRow [[gnu::vector_size(kGridColumns * sizeof(s16))]] = s16;

NodeRow row_at(const s16* first) {
  NodeRow row;
  std::memcpy(&row, first, sizeof row);
  return row;
}

void tulvo_image_ring_clear(TouchImage& image, s32 rows, s32 columns) {
  std::ranges::fill(image.values[0], s16{0});
  std::ranges::fill(image.values[rows + 1], s16{0});
  for (s32 row = 1; row <= rows; ++row) image.values[row][0] = image.values[row][columns + 1] = 0;
}

// Returns the weighted mean of each node and its four neighbours.
TouchImage smoothed_image(const TouchGrid& grid, const TouchImage& image) {
  TouchImage result;
  for (s32 i = 1; i <= grid.rows; ++i) {
    const s16* const row = image.values[i];
    const NodeRow sum = 4 * row_at(row) + row_at(row - 1) + row_at(row + 1) + row_at(image.values[i - 1]) +
                        row_at(image.values[i + 1]);
    const SignedNodeRow smooth = reinterpret_cast<SignedNodeRow>(sum) >> 3;
    std::memcpy(result.values[i], &smooth, sizeof smooth);
  }
  tulvo_image_ring_clear(result, grid.rows, grid.columns);
  return result;
}

// Returns the image in which peaks are searched. Outermost nodes use the smoothed values, because they have too few
// neighbours to distinguish a peak from noise.
TouchImage peak_search_image(const TouchGrid& grid, const TouchImage& image) {
  const TouchImage smooth = smoothed_image(grid, image);
  TouchImage peak_image = image;
  grid.for_each_outermost_node([&](Node node) { peak_image[node] = smooth[node]; });
  return peak_image;
}

void subtract_noise_floor(TouchImage& image) {
  constexpr s16 kFloor = 2;
  for (auto& row : image.values)
    for (s16& value : row) value = std::max<s16>(static_cast<s16>(value - kFloor), 0);
}

void fit_bounding_box(const TouchGrid& grid, TouchBlob& blob) {
  blob.first_row = static_cast<u8>(grid.rows + 2);
  blob.first_column = static_cast<u8>(grid.columns + 2);
  blob.last_row = blob.last_column = 0;
  blob.nodes.for_each([&](Node node) { expand_bounding_box(blob, node); });
}

void separate_touched_nodes(const TouchGrid& grid, const TouchImage& image, const TouchImage& smooth,
                            TouchContacts& contacts) {
  constexpr s16 kMin = 40, kMinOutermost = 20;
  NodeSet &free = contacts.blobs[kFreeNodes].nodes, &background = contacts.blobs[kBackground].nodes;
  const u32 all = (2u << (grid.columns + 1)) - 1, ring = 1u << (grid.columns + 1) | 1;
  for (s32 row = 0; row <= grid.rows + 1; ++row)
    background.rows[row] = static_cast<u16>(row == 0 || row > grid.rows ? all : ring);
  grid.for_each_node([&](Node node) {
    if (image[node] > 0 && smooth[node] > kMinOutermost && (smooth[node] > kMin || grid.is_outermost(node)))
      free.add(node);
  });
}

// Returns the highest neighbour, or the node itself if it is a peak. On a plateau, equal neighbours are only considered
// in one direction, so that the search ends.
Node highest_neighbour(const TouchImage& peak_image, Node from) {
  constexpr Node kHigher[] = {{0, -1}, {1, -1}, {1, 0}, {1, 1}},
                 kAsHigh[] = {{-1, -1}, {-1, 0}, {0, 1}, {-1, 1}};
  Node best = from;
  s16 highest = peak_image[from];
  const auto consider = [&](Node node, s32 least) {
    if (peak_image[node] < least) return;
    best = node;
    highest = peak_image[node];
  };
  for (const Node step : kHigher) consider(from + step, highest + 1);
  for (const Node step : kAsHigh) consider(from + step, highest);
  return best;
}

u32 add_blob(s16 peak, Node top, TouchContacts& contacts) {
  if (contacts.blob_count == kBlobSlotCount) return kBackground;
  TouchBlob& blob = contacts.blobs[contacts.blob_count];
  blob.peak_row = blob.first_row = blob.last_row = static_cast<u8>(top.row);
  blob.peak_column = blob.first_column = blob.last_column = static_cast<u8>(top.column);
  blob.peak = peak;
  return static_cast<u32>(contacts.blob_count++);
}

// Follows the slope from a free node up to a node that already belongs to a blob, or to the peak of a new blob. Adds
// all nodes on this path to that blob.
template <typename IsHighEnough>
void climb_to_peak(const TouchImage& peak_image, IsHighEnough is_high_enough, Node from,
                   TouchContacts& contacts) {
  constexpr u32 kMaxDistance = 20;
  Node way[kMaxDistance];
  u32 length = 0, slot = kFreeNodes;
  while (slot == kFreeNodes && length < kMaxDistance) {
    way[length++] = from;
    const Node next = highest_neighbour(peak_image, from);
    if (next != from)
      slot = find_slot(contacts, next);
    else
      slot = is_high_enough(from) ? add_blob(peak_image[from], from, contacts) : u32{kBackground};
    from = next;
  }
  if (slot != kFreeNodes)
    while (length) add_node(contacts, slot, way[--length]);
}

// While much of the glass is active, removes blobs that are too small and too weak for a finger.
void remove_small_blobs(const TouchGrid& grid, TouchContacts& contacts) {
  constexpr s32 kSmall = 19;
  for (TouchBlob& blob : contacts.live_blobs())
    if (blob.size <= kSmall &&
        blob.peak <= tulvo_node_threshold(grid, true, blob.peak_node(), kMinPeakWhileBusy))
      clear_blob(blob);
}

// Returns the height of the saddle between two blobs: the highest value at which their nodes touch. Where two nodes
// touch, the lower one of their values counts.
s16 saddle_height(const TouchImage& image, const TouchBlob& a, const TouchBlob& b) {
  s16 highest = 0;
  const auto cross_from = [&](const TouchBlob& blob, const TouchBlob& other) {
    blob.nodes.for_each([&](Node node) {
      for (const Node step : {Node{0, 1}, Node{1, 1}, Node{1, 0}, Node{-1, 1}})
        if (other.nodes.contains(node + step))
          highest = std::max(highest, std::min(image[node], image[node + step]));
    });
  };
  cross_from(a, b);
  cross_from(b, a);
  return highest;
}

// Returns how high the saddle between two blobs must be for them to be merged, in 256ths of the lower peak. The result
// is larger if little of the glass is touched, so that two fingers remain separate.
s32 min_saddle_to_merge(const TouchGrid& grid, s32 average, const TouchBlob& a, const TouchBlob& b) {
  if (grid.is_outermost(a.peak_node()) && grid.is_outermost(b.peak_node())) return 179;
  return 217 + (26 * ramp_down(average, 81, 102) >> 8);
}

s32 mean_touched_value(const TouchGrid& grid, const TouchImage& image) {
  constexpr s16 kTouched = 153;
  s32 sum = 0;
  grid.for_each_node([&](Node node) { sum += image[node] >= kTouched ? image[node] : 0; });
  return sum / (grid.rows * grid.columns) / 4;
}

void merge(TouchBlob& from, TouchBlob& into) {
  for (u32 row = 0; row < kGridRows; ++row) into.nodes.rows[row] |= from.nodes.rows[row];
  expand_bounding_box(into, {from.first_row, from.first_column});
  expand_bounding_box(into, {from.last_row, from.last_column});
  into.size += from.size;
  clear_blob(from);
}

void merge_blobs(const TouchGrid& grid, const TouchImage& measured, const TouchImage& image,
                 TouchContacts& contacts) {
  const auto blobs = contacts.live_blobs();
  if (blobs.size() < 2) return;
  const s32 average = mean_touched_value(grid, measured);
  for (auto a = blobs.begin(); a != blobs.end(); ++a)
    for (auto b = a + 1; b != blobs.end() && a->size; ++b) {
      if (!b->size) continue;
      const s32 top = std::min(image[a->peak_node()], image[b->peak_node()]);
      if (scale(min_saddle_to_merge(grid, average, *a, *b), top) < saddle_height(image, *a, *b))
        merge(*a, *b);
    }
}

// Reduces the values at the blob's border gradually to 0.
void taper_border(const TouchGrid& grid, const TouchImage& smooth, TouchImage& image, TouchBlob& blob) {
  constexpr s32 kNothing = 40, kAll = 64;
  blob.peak = image[blob.peak_node()];
  blob.nodes.for_each([&](Node node) {
    if (smooth[node] >= kAll) return;
    image[node] = static_cast<s16>(std::max(0, smooth[node] - kNothing) * image[node] / (kAll - kNothing));
    if (smooth[node] >= kNothing) return;
    blob.nodes.remove(node);
    --blob.size;
  });
  fit_bounding_box(grid, blob);
}
}  // namespace

void tulvo_contacts_reset(TouchContacts& contacts) {
  contacts.previous_blob_count = contacts.blob_count;
  contacts.blob_count = kFirstBlob;
  for (u32 slot = 0; slot < kBlobSlotCount; ++slot) {
    contacts.blobs[slot] = {};
    contacts.blobs[slot].slot = static_cast<u8>(slot);
  }
}

void find_blobs(const TouchGrid& grid, const ContactRules& rules, TouchImage& image,
                TouchContacts& contacts) {
  const bool is_busy = contacts.screening.is_busy;
  tulvo_contacts_reset(contacts);
  const TouchImage measured = image, peak_image = peak_search_image(grid, image);
  subtract_noise_floor(image);
  const TouchImage smooth = smoothed_image(grid, image);
  separate_touched_nodes(grid, image, smooth, contacts);
  const auto is_high_enough = [&](Node top) {
    return peak_image[top] > tulvo_node_threshold(grid, is_busy, top, rules.min_peak);
  };
  const NodeSet touched = contacts.blobs[kFreeNodes].nodes;
  touched.for_each([&](Node node) {
    if (contacts.blobs[kFreeNodes].nodes.contains(node))
      climb_to_peak(peak_image, is_high_enough, node, contacts);
  });
  if (is_busy) remove_small_blobs(grid, contacts);
  merge_blobs(grid, measured, image, contacts);
  for (TouchBlob& blob : contacts.live_blobs())
    if (blob.size) taper_border(grid, smooth, image, blob);
}
