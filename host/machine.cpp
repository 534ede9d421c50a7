#include "host/machine.h"

namespace host {
namespace {
soc::ChipOptions apply_machine_options(soc::ChipOptions chip, const MachineOptions& options) {
  chip.retention = options.retention;
  return chip;
}
}  // namespace

Machine::Machine(std::string_view image, const MachineOptions& options, soc::ChipOptions chip_options)
    : chip(apply_machine_options(std::move(chip_options), options)), session(image, chip, options.address) {}

Machine::Machine(std::string_view image, const MachineOptions& options)
    : Machine(image, options, soc::ChipOptions()) {}

Machine::~Machine() = default;

}  // namespace host
