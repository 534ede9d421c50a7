// The neural engine's controller with its host.
#pragma once
#include "host/machine.h"
#include "host/neural/host.h"
#include "soc/neural/power_domains.h"
#include "soc/neural/timer.h"

namespace host {

class NeuralMachine : public Machine {
 public:
  explicit NeuralMachine(std::string_view image = "neuralfw", const MachineOptions& options = {});
  ~NeuralMachine() override;

  void wake();  // starts the firmware again after it has gone to sleep and the chip was powered off

  soc::NeuralPlatform platform;
  soc::NeuralEngine engine;
  soc::NeuralPowerDomains power_domains;
  soc::NeuralTimer timer;
  NeuralHost host;
};

}  // namespace host
