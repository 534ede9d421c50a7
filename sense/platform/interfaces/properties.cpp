#include "sense/platform/interfaces/properties.h"

#include <algorithm>
#include <cstring>

namespace {
constexpr u16 kCalibrationFlag = 0x8000;

struct CalibrationHeader {
  u8 magic, version;
  u16 size;
};

bool is_valid_value(const HidProperty& property, std::span<const u8> value) {
  if (value.size() != property.size) return false;
  if (!(property.id & kCalibrationFlag)) return true;
  CalibrationHeader header;
  std::memcpy(&header, value.data(), sizeof header);
  return header.magic == property.magic && header.size == property.size &&
         header.version >= property.first_version && header.version <= property.last_version &&
         (!property.accepts || property.accepts(value));
}
}  // namespace

const HidProperty* HidProperties::find(u16 id) const {
  const auto found = std::ranges::find(rows, id, &HidProperty::id);
  return found == rows.end() ? nullptr : &*found;
}

// If a calibration is refused, the previous one stays in use.
IoStatus HidProperties::set(u16 id, std::span<const u8> value) const {
  const HidProperty* const property = find(id);
  if (!property) return IoStatus::error;
  const bool accepted = is_valid_value(*property, value);
  const u32 bit = 1u << (id & 31);
  if (id & kCalibrationFlag) {
    status->requested &= ~bit;
    status->invalid = accepted ? status->invalid & ~bit : status->invalid | bit;
  }
  if (!accepted) return IoStatus::error;
  (id & kCalibrationFlag ? status->pending : status->missing) &= ~bit;
  std::memcpy(property->place, value.data(), value.size());
  return IoStatus::ok;
}
