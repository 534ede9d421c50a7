#include "display/expert/eeprom.h"

namespace {
enum FieldPresence : u8 { kAllVersions, kOnlyVersion2, kOnlyTembrelPanels };

struct EepromField {
  u8 offset, length;
  const char* key;
  FieldPresence presence = kAllVersions;
};

constexpr EepromField kEepromFields[] = {
    {42, 8, "apt-version-control", kOnlyVersion2},
    {50, 4, "dcvrr-a", kOnlyVersion2},
    {54, 4, "dcvrr-b", kOnlyVersion2},
    {58, 4, "dcvrr-c", kOnlyVersion2},
    {62, 4, "dcvrr-d", kOnlyVersion2},
    {8, 4, "luminance-ratio"},
    {12, 4, "vbatt-current"},
    {20, 4, "first-frame-response"},
    {24, 4, "llc-red"},
    {28, 4, "llc-green"},
    {32, 4, "llc-blue"},
    {36, 1, "tembrel-tc-red", kOnlyTembrelPanels},
    {37, 1, "tembrel-tc-green", kOnlyTembrelPanels},
    {38, 1, "tembrel-tc-blue", kOnlyTembrelPanels},
    {39, 1, "tembrel-sf-red", kOnlyTembrelPanels},
    {40, 1, "tembrel-sf-green", kOnlyTembrelPanels},
    {41, 1, "tembrel-sf-blue", kOnlyTembrelPanels},
};

bool has_field(FieldPresence presence, std::span<const std::byte> record) {
  constexpr std::size_t kPanelKind = 5;
  if (presence == kOnlyVersion2) return eeprom_version(record) == 2;
  if (presence == kOnlyTembrelPanels) return (record[kPanelKind] & std::byte{0xFE}) == std::byte{0x60};
  return true;
}
}  // namespace

u32 eeprom_version(std::span<const std::byte> record) {
  if (record.size() < 4) return 0;
  u32 version = 0;
  for (const std::byte byte : record.first(4)) version = version << 8 | static_cast<u32>(byte);
  return version;
}

bool for_each_eeprom_field(std::span<const std::byte> record, const EepromFieldHandler& handle) {
  constexpr std::size_t kHeader = 8;
  if (record.size() < kHeader) return false;
  for (const EepromField& place : kEepromFields) {
    if (!has_field(place.presence, record)) continue;
    if (place.offset + place.length > record.size()) return false;
    if (!handle(place.key, record.subspan(place.offset, place.length))) return false;
  }
  return true;
}
