#include "host/neural/machine.h"

#include "chip/neural.h"
#include "host/machines.h"

namespace host {
namespace {
// The controller's memory begins at address 0 instead of chip::kRamAddress, so the image needs another load address.
MachineOptions with_load_address(MachineOptions options) {
  options.address = chip::kNeuralImageAddress;
  return options;
}

soc::ChipOptions neural_chip_options() {
  using namespace chip;
  constexpr u64 kMemoryUnit = 2 << 20;
  constexpr u64 kRamEnd = (kNeuralRamSize + kMemoryUnit - 1) / kMemoryUnit * kMemoryUnit;
  return {.ram = 0,
          .ram_size = kNeuralHostWindowAddress + kNeuralHostWindowSize,
          .host_ram = kRamEnd,
          .wrapper = kNeuralWrapperAddress,
          .control_block = kNeuralControlBlockAddress,
          .links = {},
          .windows = {}};
}
}  // namespace

extern const MachineFactory neural_machine = machine_factory<NeuralMachine>("neuralfw");

NeuralMachine::NeuralMachine(std::string_view image, const MachineOptions& options)
    : Machine(image, with_load_address(options), neural_chip_options()),
      platform(chip.interrupts),
      engine(chip),
      power_domains(chip, engine),
      timer(chip),
      host(session, platform) {
  chip.core.add_device(chip::kNeuralPlatformAddress, chip::kNeuralPlatformRegistersSize, platform);
  chip.core.add_device(chip::kNeuralPowerDomainsAddress, chip::kNeuralPowerDomainsSize, power_domains);
  chip.core.add_device(chip::kNeuralEngineAddress, chip::kNeuralEngineRegistersSize, engine);
  chip.core.add_device(chip::kNeuralTimerAddress, chip::kNeuralTimerSize, timer);
  platform.on_core_reset = [this] { engine.reset_core(); };
  session.is_up = [this] { return host.is_up(); };
}

NeuralMachine::~NeuralMachine() = default;

void NeuralMachine::wake() {
  power_domains.reset();
  platform.lose_power();
  host.wake();
}

}  // namespace host
