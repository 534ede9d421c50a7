// The neural engine's controller with its host.
#pragma once
#include "host/machine.h"
#include "host/neural/host.h"

namespace host {

class NeuralMachine : public Machine {
 public:
  explicit NeuralMachine(std::string_view image = "neuralfw", const MachineOptions& options = {});

  soc::NeuralPlatform platform;
  NeuralHost host;
};

}  // namespace host
