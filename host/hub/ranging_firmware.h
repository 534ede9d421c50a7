// The ranging radio's firmware in the host's memory. What it says is known to nobody but the radio.
#pragma once
#include <array>

#include "host/hub/machine.h"

namespace host {

class RangingFirmware {
 public:
  explicit RangingFirmware(HubMachine& machine);

  // In units of so many bytes, at most whole segments. The radio tells by its reports how far it is.
  IoStatus load(u32 unit_size = 64);

  std::array<Buffer, 3> segments;

 private:
  HubMachine& machine_;
};

}  // namespace host
