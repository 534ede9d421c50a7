// The DMA shim firmware with its shims and the host's driver. Tests connect their own device models to the board.
#pragma once
#include "host/dmashim/driver.h"
#include "host/machine.h"

namespace host {

class ShimMachine : public Machine {
 public:
  explicit ShimMachine(std::string_view image = "dmashimfw", const MachineOptions& options = {})
      : Machine(image, options) {}

  soc::ShimBoard board{chip};
  ShimDriver driver{session};
};

}  // namespace host
