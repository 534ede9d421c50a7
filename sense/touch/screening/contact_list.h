// Writes the list of a frame's contacts for the host.
#pragma once
#include "common/writer.h"
#include "sense/touch/screening/large_object.h"

// `reported` converts a track to a ReportedContact. Returns the number of contacts written.
template <typename Reported>
u8 write_contacts(const TouchGrid& grid, const LargeObject& large_object, TouchContacts& contacts,
                  Reported reported, Writer& writer) {
  u8 count = 0;
  for (TouchTrack& track : contacts.live_tracks()) {
    if (contacts.screening.removed_tracks >> track.id & 1) track.host_value = 0;
    if (!is_present(track)) continue;
    writer.write(reported(track));
    ++count;
  }
  if (count || !((contacts.flags | contacts.previous_flags) & kLargeObject)) return count;
  writer.write(make_large_object_contact(grid, large_object, contacts.flags, contacts.previous_flags));
  return 1;
}
