#include "sense/touch/contacts/contact_report.h"

#include <algorithm>
#include <utility>

TouchPosition clamp_to_glass(const TouchGrid& grid, TouchPosition position) {
  return {std::clamp(position.x, grid.min_position.x, grid.max_position.x),
          std::clamp(position.y, grid.min_position.y, grid.max_position.y)};
}

ReportedContact reported_contact(const TouchGrid& grid, const TouchTrack& track) {
  const auto halved = [](s32 velocity) { return static_cast<s16>(std::clamp(velocity / 2, -32768, 32767)); };
  return {.id = track.id,
          .phase = static_cast<u8>(track.phase),
          .status = track.status,
          .position = clamp_to_glass(grid, track.position),
          .velocity_x = halved(track.velocity_x),
          .velocity_y = halved(track.velocity_y),
          .major = track.shape.major,
          .minor = track.shape.minor,
          .orientation = track.shape.orientation,
          .strength = track.strength,
          .density = track.density};
}

// While there are fingers, every frame counts as a change.
bool ContactReportFilter::should_send(u16 flags, bool has_contacts, u8 enabled_reasons) {
  enum Reason : u8 { kHasContacts = 1, kHasChanged = 8, kEveryFrame = 16 };
  constexpr u16 kCompared = 0x8FF, kFingers = 0x91;
  const bool is_quiet = (flags & kCompared) == flags_ && !(flags & kFingers);
  const u8 changes =
      static_cast<u8>(kEveryFrame | (has_contacts ? kHasContacts : 0) | (is_quiet ? 0 : kHasChanged));
  return ((changes | std::exchange(changes_, changes)) & enabled_reasons) != 0 || has_unsent_report_;
}
