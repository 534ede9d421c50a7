// An image in the place that it is made for: its chip, its host and whoever else it speaks to while it starts.
//
//   const auto machine = host::make_machine("gpufw");
//   machine->session.boot();
//
// Most images do with the usual chip and a host that greets on the management endpoint. The others have a machine of
// their own, in the list in machine.cpp.
#pragma once
#include <memory>

#include "host/session.h"

namespace host {

struct MachineOptions {
  u64 address = soc::map::kRam;  // where the image is loaded, if it leaves the choice
  bool retention = true;         // the core keeps its state while it waits
};

class Machine {
 public:
  Machine(std::string_view image, const MachineOptions& options, soc::ChipOptions chip = {});
  Machine(const Machine&) = delete;
  virtual ~Machine() = default;

  soc::Chip chip;
  Session session;
};

std::unique_ptr<Machine> make_machine(std::string_view image, const MachineOptions& options = {});

}  // namespace host
