#include "display/expert/eeprom.h"
#include "display/expert/platform_expert.h"
#include "kit/log.h"

IoStatus PYXExpert::exportDBINKey(const char* key, std::span<const std::byte> bytes) {
  return setProperty(ZLKString::withCStringNoCopy(key), ZLKData::withBytes(bytes));
}

void PYXExpert::export_eeprom() {
  const auto record = _ZLKDynamicCast<ZLKData>(getPropertyByName("display-eeprom-compensation"));
  if (!record) return;
  const u32 version = eeprom_version(record->bytes());
  if (version == 0 || version > kLatestEepromVersion) {
    zlk_log(kLogErrors, "Unsupported DBIN version: %u", version);
    return;
  }
  const bool is_whole = for_each_eeprom_field(record->bytes(), [this](const char* key, auto value) {
    return exportDBINKey(key, value) == IoStatus::ok;
  });
  if (!is_whole) zlk_log(kLogErrors, "Could not export DBIN key");
}
