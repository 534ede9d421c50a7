#include "sense/touch/contacts/edge_contacts.h"

#include <algorithm>

#include "sense/touch/contacts/blob_nodes.h"
#include "sense/touch/contacts/blob_shape.h"
#include "sense/touch/contacts/border.h"

namespace {
struct EdgeRow {
  s32 row, next;
  bool is_top;
};

// Moves the blob's position beyond the edge, where the finger is.
void tulvo_clamp_to_border(const TouchGrid& grid, TouchBlob& blob, bool is_top) {
  constexpr s16 kBeyond = 45;
  s16& y = blob.position.y;
  y = is_top ? std::min<s16>(y, static_cast<s16>(grid.min_position.y - kBeyond))
             : std::max<s16>(y, static_cast<s16>(grid.max_position.y + kBeyond));
}

void set_strength_of_faint_blob(TouchBlob& blob, s16 strength) {
  blob.size = 6;
  blob.strength = blob.density = strength;
}

struct TouchedColumns {
  s32 first, last, peak;  // first and last touched column, and the column with the highest value

  bool is_finger(const TouchGrid& grid) const { return last > first && peak >= 2 && peak < grid.columns; }
};

// Returns the touched columns of a row. Returns none if the adjacent row is touched, too, or if the row is touched in
// several places.
TouchedColumns find_touched_columns(const TouchGrid& grid, const ContactRules& rules, const TouchImage& image,
                                    const EdgeRow& edge) {
  constexpr s16 kTouchedBeside = 20, kTouched = 16;
  constexpr TouchedColumns kNone{};
  const auto value = [&](s32 column) { return image[{edge.row, column}]; };
  s32 peak = 0;
  for (s32 column = 0; column <= grid.columns + 1; ++column) {
    if (image[{edge.next, column}] > kTouchedBeside) return kNone;
    if (value(column) > value(peak)) peak = column;
  }
  if (value(peak) < rules.min_edge_peak) return kNone;
  TouchedColumns run{peak, peak, peak};
  const auto extend = [&](s32 step, s32 end, s32& last) {
    bool has_ended = false;
    for (s32 column = peak + step; column != end; column += step) {
      has_ended |= value(column) < kTouched;
      if (!has_ended)
        last = column;
      else if (value(column) > rules.min_edge_peak)
        return false;
    }
    return true;
  };
  if (peak == 0 || !extend(-1, 0, run.first) || !extend(1, grid.columns + 2, run.last)) return kNone;
  return run;
}

void find_edge_contact(const TouchGrid& grid, const ContactRules& rules, const TouchImage& image,
                       const EdgeRow& edge, TouchContacts& contacts) {
  constexpr s16 kStrength = 25;
  if (contacts.blob_count >= static_cast<s32>(kBlobSlotCount)) return;
  const TouchedColumns run = find_touched_columns(grid, rules, image, edge);
  if (!run.is_finger(grid)) return;
  TouchBlob& blob = contacts.blobs[kFirstBlob];
  for (s32 column = run.first; column <= run.last; ++column)
    add_node(contacts, kFirstBlob, {edge.row, column});
  ++contacts.blob_count;
  assign_border_nodes(grid, image, contacts);
  locate_blob(grid, image, blob);
  tulvo_clamp_to_border(grid, blob, edge.is_top);
  set_strength_of_faint_blob(blob, kStrength);
  blob.peak = image[{edge.row, run.peak}];
}
}  // namespace

void find_edge_contacts(const TouchGrid& grid, const ContactRules& rules, const TouchImage& image,
                        TouchContacts& contacts) {
  constexpr s16 kMinNewContactStrength = 11, kStrength = 28;
  const s32 first_slot = kFirstBlob;
  if (contacts.blob_count > first_slot + 1 ||
      (contacts.blob_count > first_slot && contacts.blobs[kFirstBlob].strength > kMinNewContactStrength))
    return;
  for (TouchBlob& blob : contacts.live_blobs()) {
    const bool is_top = blob.first_row == 0 && blob.last_row < 2;
    if (!is_top && !(blob.first_row >= grid.rows && blob.last_row == grid.rows + 1)) continue;
    set_strength_of_faint_blob(blob, kStrength);
    tulvo_clamp_to_border(grid, blob, is_top);
    if (blob.peak < rules.min_edge_peak) clear_blob(blob);
    return;
  }
  find_edge_contact(grid, rules, image, {1, 2, true}, contacts);
  find_edge_contact(grid, rules, image, {grid.rows, grid.rows - 1, false}, contacts);
}
