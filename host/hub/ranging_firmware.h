// The ranging radio's firmware in host memory. It consists of arbitrary test data, because only the radio interprets
// it.
#pragma once
#include <array>

#include "host/hub/machine.h"

namespace host {

class RangingFirmware {
 public:
  explicit RangingFirmware(HubMachine& machine);

  // Sends the firmware in units of `unit_size` bytes, or in whole segments if these are smaller. The radio reports its
  // progress.
  IoStatus load(u32 unit_size = 1024);

  std::array<Buffer, 3> segments;

 private:
  HubMachine& machine_;
};

}  // namespace host
