// The ranging radio's firmware in host memory. The test data are arbitrary, since only the radio interprets them.
#pragma once
#include <array>

#include "host/hub/machine.h"

namespace host {

class RangingFirmware {
 public:
  explicit RangingFirmware(HubMachine& machine);

  // Sends the firmware in units of `unit_size` bytes, or in whole segments if these are smaller. The radio reports its
  // progress.
  IoStatus load(u32 unit_size = 64);

  std::array<Buffer, 3> segments;

 private:
  HubMachine& machine_;
};

}  // namespace host
