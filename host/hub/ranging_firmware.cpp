#include "host/hub/ranging_firmware.h"

#include <algorithm>

#include "hub/ranging/link/transport.h"

namespace host {

RangingFirmware::RangingFirmware(HubMachine& machine) : machine_(machine) {
  constexpr u32 kSizes[] = {4096, 20'032, 12'800};
  for (u32 i = 0; i < segments.size(); ++i) {
    segments[i] = machine.session.memory.allocate(kSizes[i]);
    for (u32 at = 0; at < kSizes[i]; ++at) segments[i].bytes[at] = std::byte(at * 7 + i);
  }
}

IoStatus RangingFirmware::load(u32 unit_size) {
  RadioFirmware firmware{};
  for (u32 i = 0; i < segments.size(); ++i) {
    const u32 size = static_cast<u32>(segments[i].bytes.size());
    const u32 unit = std::min(unit_size, size);
    firmware.segments[i] = {.address = segments[i].address,
                            .unit_size = unit,
                            .units = size / unit,
                            .parameter = size,
                            .unused = 0};
  }
  return machine_.driver.service("rhune").command(kLoadRadioFirmware, bytes_of(firmware)).status;
}

}  // namespace host
