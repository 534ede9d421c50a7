// A sensing coprocessor. It greets the always-on processor, not the host.
#pragma once
#include "host/always_on_processor.h"
#include "host/machine.h"
#include "soc/sensing_board.h"

namespace host {

class SensingMachine : public Machine {
 public:
  SensingMachine(std::string_view image, const MachineOptions& options, const soc::map::Sensing& map);

  std::vector<u64> greeting() const override;
  std::string describe(const Traffic& traffic) const override;

  soc::SensingBoard board;
  AlwaysOnProcessor always_on;
};

}  // namespace host
