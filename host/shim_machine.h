// The DMA shim firmware with its shims and the host's driver. Devices are connected to the board by whoever plays them.
#pragma once
#include "host/machine.h"
#include "host/shim_driver.h"

namespace host {

class ShimMachine : public Machine {
 public:
  explicit ShimMachine(std::string_view image = "dmashimfw", const MachineOptions& options = {})
      : Machine(image, options) {}
  std::string describe(const Traffic& traffic) const override;

  soc::ShimBoard board{chip};
  ShimDriver driver{session};
};

}  // namespace host
