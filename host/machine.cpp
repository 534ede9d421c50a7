#include "host/machine.h"

#include "host/gpu_machine.h"
#include "host/hub_machine.h"
#include "host/image_path.h"
#include "host/neural_machine.h"
#include "host/sensing_machine.h"
#include "host/shim_machine.h"
#include "kernel/protocol/system_endpoints.h"

namespace host {
namespace {
soc::ChipOptions with(soc::ChipOptions chip, const MachineOptions& options) {
  chip.retention = options.retention;
  return chip;
}

template <typename Kind>
std::unique_ptr<Machine> make(std::string_view image, const MachineOptions& options) {
  return std::make_unique<Kind>(image, options);
}

template <u32 generation>
std::unique_ptr<Machine> make_sensing(std::string_view image, const MachineOptions& options) {
  return std::make_unique<SensingMachine>(image, options, soc::map::kSensing[generation - 1]);
}

constexpr struct {
  std::string_view image;
  std::unique_ptr<Machine> (*make)(std::string_view image, const MachineOptions& options);
} kMachines[] = {
    {"neuralfw", make<NeuralMachine>}, {"gpufw", make<GpuMachine>},       {"hubfw", make<HubMachine>}, {"dmashimfw", make<ShimMachine>},
    {"sensefw_wx72", make_sensing<1>}, {"sensefw_wx73", make_sensing<1>}, {"sensefw_wx74", make_sensing<2>},
    {"sensefw_wx75", make_sensing<2>}, {"sensefw_wx76", make_sensing<2>},
};
}  // namespace

Machine::Machine(std::string_view image, const MachineOptions& options, soc::ChipOptions chip_options)
    : chip(with(std::move(chip_options), options)), session(image_path(image), chip, options.address) {}

std::vector<u64> Machine::greeting() const {
  std::vector<u64> words;
  for (const Traffic& traffic : session.mailbox.transcript)
    if (!traffic.from_host && traffic.endpoint == KSQ_EP_MANAGEMENT) words.push_back(traffic.word);
  return words;
}

std::unique_ptr<Machine> make_machine(std::string_view image, const MachineOptions& options) {
  for (const auto& machine : kMachines)
    if (machine.image == image) return machine.make(image, options);
  return make<Machine>(image, options);
}

}  // namespace host
