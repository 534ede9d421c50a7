// A sensing coprocessor. It greets the always-on processor, not the host.
#pragma once
#include "host/machine.h"
#include "host/sense/always_on_processor.h"
#include "soc/dma.h"
#include "soc/power_gates.h"
#include "soc/sense/dock.h"
#include "soc/sense/map.h"

namespace host {

class SensingMachine : public Machine {
 public:
  explicit SensingMachine(std::string_view image, const MachineOptions& options = {});

  soc::PowerGates gates{{{0x1, 0x1}, {0x2000, 0x2}}};
  soc::Dock dock{chip, soc::map::kDockLine};
  soc::DmaController dma;
  AlwaysOnProcessor always_on;
};

}  // namespace host
