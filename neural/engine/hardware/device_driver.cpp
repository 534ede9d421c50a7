#include "neural/engine/hardware/device_driver.h"

#include <cstring>

void CDeviceDriver::RegisterSettingsLoad(const void* settings, u64 size) const {
  struct Setting {
    u32 offset, value;
  };
  for (u64 at = 0; size - at >= sizeof(Setting) && at < size; at += sizeof(Setting)) {
    Setting setting;
    std::memcpy(&setting, static_cast<const u8*>(settings) + at, sizeof setting);
    write_register32(registers_.base + setting.offset, setting.value);
  }
}
