// The machine that each image is made for.
#pragma once
#include <memory>

#include "host/machine.h"

namespace host {

std::unique_ptr<Machine> make_machine(std::string_view image, const MachineOptions& options = {});

}  // namespace host
