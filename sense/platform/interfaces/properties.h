// Values that the host stores for a device and sends to it: numbers, and calibrations, which have a header and are only
// accepted as a whole.
#pragma once
#include <span>

#include "common/io_status.h"

struct HidProperty {
  u16 id;            // calibrations start at 0x8000
  const char* name;  // null: not announced to the host
  void* place;
  u16 size;
  u8 first_version = 0, last_version = 0;  // accepted versions of a calibration
  u8 magic = 0xA5;
  bool (*accepts)(std::span<const u8> value) = nullptr;  // additional check
};
template <typename T>
constexpr HidProperty property(u16 id, const char* name, T& variable) {
  return {id, name, &variable, sizeof(T)};
}
template <std::size_t size>
constexpr HidProperty calibration(u16 id, const char* name, u8 (&bytes)[size], u8 first_version,
                                  u8 last_version) {
  return {id, name, bytes, size, first_version, last_version};
}

// The properties that have not been received yet, with a bit for each id. The host reads this format.
struct HidPropertyStatus {
  u32 missing = ~0u;  // missing properties that are plain numbers
  // Calibrations that have not arrived, are not valid, or are not stored yet.
  u32 requested = ~0u, invalid = ~0u, pending = ~0u;
};

struct HidProperties {
  std::span<const HidProperty> rows;
  HidPropertyStatus* status = nullptr;

  const HidProperty* find(u16 id) const;
  IoStatus set(u16 id, std::span<const u8> value) const;
};
