// Finds the machine for an image. Each file host/NAME/machine.cpp registers its machine by defining NAME_machine, for
// example in host/neural/machine.cpp:
//
//   extern const MachineFactory neural_machine = machine_factory<NeuralMachine>("neuralfw");
#pragma once
#include <memory>

#include "host/machine.h"

namespace host {

struct MachineFactory {
  std::string_view image;  // prefix of the images' names
  std::unique_ptr<Machine> (*make)(std::string_view image, const MachineOptions& options);
};

// Throws if any options are given; for machines that have none.
void reject_unsupported_options(const MachineOptions& options);

template <typename Kind>
constexpr MachineFactory machine_factory(std::string_view image) {
  return {image, [](std::string_view image, const MachineOptions& options) -> std::unique_ptr<Machine> {
            reject_unsupported_options(options);
            return std::make_unique<Kind>(image, options);
          }};
}

std::unique_ptr<Machine> make_machine(std::string_view image, const MachineOptions& options = {});

}  // namespace host
