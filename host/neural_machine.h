// The neural engine's controller with its host.
#pragma once
#include "host/machine.h"
#include "host/neural_host.h"

namespace host {

class NeuralMachine : public Machine {
 public:
  NeuralMachine(std::string_view image, const MachineOptions& options);

  std::vector<u64> greeting() const override;
  void on_traffic(std::function<void(const Traffic&)> handler) override {
    host.on_traffic = std::move(handler);
  }
  std::string describe(const Traffic& traffic) const override { return describe_scratch_word(traffic); }

  soc::NeuralPlatform platform;
  NeuralHost host;
};

}  // namespace host
