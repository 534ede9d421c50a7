#include "host/machines.h"

#include "host/dmashim/machine.h"
#include "host/gpu/machine.h"
#include "host/hub/machine.h"
#include "host/neural/machine.h"
#include "host/sense/machine.h"

namespace host {
namespace {
template <typename Kind>
std::unique_ptr<Machine> make(std::string_view image, const MachineOptions& options) {
  return std::make_unique<Kind>(image, options);
}

constexpr struct {
  std::string_view image;  // how its name begins
  std::unique_ptr<Machine> (*make)(std::string_view image, const MachineOptions& options);
} kMachines[] = {
    {"dmashimfw", make<ShimMachine>},  {"gpufw", make<GpuMachine>},        {"hubfw", make<HubMachine>},
    {"neuralfw", make<NeuralMachine>}, {"sensefw_", make<SensingMachine>},
};
}  // namespace

std::unique_ptr<Machine> make_machine(std::string_view image, const MachineOptions& options) {
  for (const auto& machine : kMachines)
    if (image.starts_with(machine.image)) return machine.make(image, options);
  return make<Machine>(image, options);
}

}  // namespace host
