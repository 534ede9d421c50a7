#include "sense/touch/contacts/blobs.h"

#include <algorithm>

#include "sense/touch/contacts/blob_nodes.h"
#include "sense/touch/contacts/geometry.h"
#include "sense/touch/contacts/thresholds.h"

namespace {
s16 smoothed(const TouchImage& image, Node at) {
  const s32 sum =
      4 * image[at] + image[at + kLeft] + image[at + kRight] + image[at + kUp] + image[at + kDown];
  return static_cast<s16>(static_cast<s16>(sum) >> 3);
}

void fit_box(const TouchGrid& grid, TouchBlob& blob) {
  blob.first_row = static_cast<u8>(grid.rows + 2);
  blob.first_column = static_cast<u8>(grid.columns + 2);
  blob.last_row = blob.last_column = 0;
  blob.nodes.for_each([&](Node node) { grow_box(blob, node); });
}

void sort_nodes(const TouchGrid& grid, const TouchImage& image, const TouchImage& smooth,
                TouchContacts& contacts) {
  constexpr s16 kLeast = 40, kLeastOutermost = 20;
  NodeSet &free = contacts.blobs[kFreeNodes].nodes, &background = contacts.blobs[kBackground].nodes;
  for (s32 row = 0; row <= grid.rows + 1; ++row)
    background.rows[row] = static_cast<u16>((1 << (grid.columns + 2)) - 1);
  grid.for_each_node([&](Node node) {
    background.remove(node);
    if (image[node] > 0 && smooth[node] > (grid.is_outermost(node) ? kLeastOutermost : kLeast))
      free.add(node);
  });
}

// The highest neighbour, or the node itself on a top. On a plateau the way leads in one direction only.
Node uphill(const TouchImage& hills, Node from) {
  constexpr Node kHigher[] = {{0, -1}, {1, -1}, {1, 0}, {1, 1}},
                 kAsHigh[] = {{-1, -1}, {-1, 0}, {0, 1}, {-1, 1}};
  Node best = from;
  for (const Node step : kHigher)
    if (hills[from + step] > hills[best]) best = from + step;
  for (const Node step : kAsHigh)
    if (hills[from + step] >= hills[best]) best = from + step;
  return best;
}

u32 new_blob(s16 height, Node top, TouchContacts& contacts) {
  if (contacts.blob_count == kBlobSlots) return kBackground;
  TouchBlob& blob = contacts.blobs[contacts.blob_count];
  blob.peak_row = blob.first_row = blob.last_row = static_cast<u8>(top.row);
  blob.peak_column = blob.first_column = blob.last_column = static_cast<u8>(top.column);
  blob.peak = height;
  return static_cast<u32>(contacts.blob_count++);
}

// From a free node up to one that somebody has, or to the top of a new blob. The whole way goes there.
template <typename IsHighEnough>
void climb(const TouchImage& hills, IsHighEnough is_high_enough, Node from, TouchContacts& contacts) {
  constexpr u32 kLongestWay = 20;
  Node way[kLongestWay];
  u32 length = 0, slot = kFreeNodes;
  while (slot == kFreeNodes && length < kLongestWay) {
    way[length++] = from;
    const Node next = uphill(hills, from);
    slot = next != from           ? slot_of(contacts, next)
           : is_high_enough(from) ? new_blob(hills[from], from, contacts)
                                  : u32{kBackground};
    from = next;
  }
  if (slot != kFreeNodes)
    while (length) add_node(contacts, slot, way[--length]);
}

// On a busy glass, what is small and low is no finger.
void drop_small_blobs(const TouchGrid& grid, TouchContacts& contacts) {
  constexpr s32 kSmall = 19;
  for (TouchBlob& blob : contacts.live_blobs())
    if (blob.size <= kSmall &&
        blob.peak <= tulvo_node_threshold(grid, true, blob.peak_node(), kLeastBusyPeak))
      empty(blob);
}

// The highest place to cross from one blob to the other.
s16 saddle(const TouchImage& image, const TouchBlob& a, const TouchBlob& b) {
  s16 highest = 0;
  const auto cross_from = [&](const TouchBlob& blob, const TouchBlob& other) {
    blob.nodes.for_each([&](Node node) {
      for (const Node step : {Node{0, 1}, Node{1, 1}, Node{1, 0}, Node{-1, 1}})
        if (other.nodes.has(node + step))
          highest = std::max(highest, std::min(image[node], image[node + step]));
    });
  };
  cross_from(a, b);
  cross_from(b, a);
  return highest;
}

// Of the lower top, in 256ths, that a saddle must reach: two fingers are not told apart from one big one as easily when
// little is touched.
s32 merging_height(const TouchGrid& grid, s32 average, const TouchBlob& a, const TouchBlob& b) {
  if (grid.is_outermost(a.peak_node()) && grid.is_outermost(b.peak_node())) return 179;
  return 217 + (26 * fade(average, 81, 102) >> 8);
}

s32 average_of_touched(const TouchGrid& grid, const TouchImage& image) {
  constexpr s16 kTouched = 153;
  s32 sum = 0;
  grid.for_each_node([&](Node node) { sum += image[node] >= kTouched ? image[node] : 0; });
  return sum / (grid.rows * grid.columns) / 4;
}

void merge(TouchBlob& from, TouchBlob& into) {
  for (u32 row = 0; row < kGridRows; ++row) into.nodes.rows[row] |= from.nodes.rows[row];
  grow_box(into, {from.first_row, from.first_column});
  grow_box(into, {from.last_row, from.last_column});
  into.size += from.size;
  empty(from);
}

void merge_blobs(const TouchGrid& grid, const TouchImage& image, s32 average, TouchContacts& contacts) {
  const auto blobs = contacts.live_blobs();
  for (auto a = blobs.begin(); a != blobs.end(); ++a)
    for (auto b = a + 1; b != blobs.end() && a->size; ++b) {
      if (!b->size) continue;
      const s32 top = std::min(image[a->peak_node()], image[b->peak_node()]);
      if (share(merging_height(grid, average, *a, *b), top) < saddle(image, *a, *b)) merge(*a, *b);
    }
}

// A blob ends softly.
void taper(const TouchGrid& grid, const TouchImage& smooth, TouchImage& image, TouchBlob& blob) {
  constexpr s32 kNothing = 40, kAll = 64;
  blob.peak = image[blob.peak_node()];
  blob.nodes.for_each([&](Node node) {
    if (smooth[node] >= kAll) return;
    image[node] = static_cast<s16>(std::max(0, smooth[node] - kNothing) * image[node] / (kAll - kNothing));
    if (smooth[node] >= kNothing) return;
    blob.nodes.remove(node);
    --blob.size;
  });
  fit_box(grid, blob);
}
}  // namespace

void tulvo_contacts_reset(TouchContacts& contacts) {
  contacts.previous_blob_count = contacts.blob_count;
  contacts.blob_count = kFirstBlob;
  for (u32 slot = 0; slot < kBlobSlots; ++slot) {
    contacts.blobs[slot] = {};
    contacts.blobs[slot].slot = static_cast<u8>(slot);
  }
}

void find_blobs(const TouchGrid& grid, const ContactRules& rules, TouchImage& image,
                TouchContacts& contacts) {
  constexpr s16 kFloor = 2;
  const bool is_busy = contacts.screening.is_busy;
  const s32 average = average_of_touched(grid, image);
  tulvo_contacts_reset(contacts);
  TouchImage hills = image, smooth;
  grid.for_each_node([&](Node node) {
    if (grid.is_outermost(node)) hills[node] = smoothed(image, node);
  });
  grid.for_each_node(
      [&](Node node) { image[node] = std::max<s16>(static_cast<s16>(image[node] - kFloor), 0); });
  grid.for_each_node([&](Node node) { smooth[node] = smoothed(image, node); });
  sort_nodes(grid, image, smooth, contacts);
  const auto is_high_enough = [&](Node top) {
    return hills[top] > tulvo_node_threshold(grid, is_busy, top, rules.least_peak);
  };
  grid.for_each_node([&](Node node) {
    if (contacts.blobs[kFreeNodes].nodes.has(node)) climb(hills, is_high_enough, node, contacts);
  });
  if (is_busy) drop_small_blobs(grid, contacts);
  merge_blobs(grid, image, average, contacts);
  for (TouchBlob& blob : contacts.live_blobs())
    if (blob.size) taper(grid, smooth, image, blob);
}
