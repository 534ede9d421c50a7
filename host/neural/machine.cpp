#include "host/neural/machine.h"

#include "host/machines.h"
#include "soc/neural/map.h"

namespace host {
namespace {
// The image has a fixed address, since firmware and host use the same addresses.
MachineOptions at_its_place(MachineOptions options) {
  options.address = soc::map::kNeuralImage;
  return options;
}

soc::ChipOptions neural_chip() {
  using namespace soc::map;
  constexpr u64 kMemoryUnit = 2 << 20;
  constexpr u64 kRamEnd = (kNeuralRamSize + kMemoryUnit - 1) / kMemoryUnit * kMemoryUnit;
  return {.ram = 0,
          .ram_size = kNeuralHostWindow + kNeuralHostWindowSize,
          .host_ram = kRamEnd,
          .wrapper = kNeuralWrapper,
          .control_block = kNeuralControlBlock,
          .links = {},
          .windows = {}};
}
}  // namespace

extern const MachineKind neural_machine = machine_for<NeuralMachine>("neuralfw");

NeuralMachine::NeuralMachine(std::string_view image, const MachineOptions& options)
    : Machine(image, at_its_place(options), neural_chip()),
      platform(chip.interrupts),
      engine(chip),
      power_domains(chip, engine),
      timer(chip),
      host(session, platform) {
  chip.core.add_device(soc::map::kNeuralPlatform, soc::map::kNeuralPlatformSize, platform);
  chip.core.add_device(soc::map::kNeuralPowerDomains, soc::map::kNeuralPowerDomainsSize, power_domains);
  chip.core.add_device(soc::map::kNeuralEngine, soc::map::kNeuralEngineSize, engine);
  chip.core.add_device(soc::map::kNeuralTimer, soc::map::kNeuralTimerSize, timer);
  platform.on_core_reset = [this] { engine.reset_core(); };
  session.is_up = [this] { return host.is_up(); };
}

NeuralMachine::~NeuralMachine() = default;

void NeuralMachine::wake() {
  power_domains.restart();
  host.wake();
}

}  // namespace host
