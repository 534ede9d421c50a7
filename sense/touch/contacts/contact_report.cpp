#include "sense/touch/contacts/contact_report.h"

#include <algorithm>

TouchPosition within(const TouchGrid& grid, TouchPosition position) {
  return {std::clamp(position.x, grid.least.x, grid.most.x),
          std::clamp(position.y, grid.least.y, grid.most.y)};
}

ReportedContact reported_contact(const TouchGrid& grid, const TouchTrack& track) {
  const auto halved = [](s32 velocity) { return static_cast<s16>(std::clamp(velocity / 2, -32768, 32767)); };
  return {.id = track.id,
          .contact_class = static_cast<u8>(track.contact_class),
          .status = track.status,
          .position = within(grid, track.position),
          .velocity_x = halved(track.velocity_x),
          .velocity_y = halved(track.velocity_y),
          .major = track.shape.major,
          .minor = track.shape.minor,
          .orientation = track.shape.orientation,
          .strength = track.strength,
          .density = track.density};
}
