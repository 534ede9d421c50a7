// An image in the place that it is made for: its chip, its host and whoever else it speaks to while it starts.
//
//   host::Machine machine("minimal");
//   machine.session.boot();
//
// Most images do with the usual chip and a host that greets on the management endpoint. The others have a machine of
// their own (host/machines.h). A test of an image in images/ names it in its first line, or it may not be built:
//
//   // needs: images/minimal
#pragma once
#include "host/session.h"

namespace host {

struct MachineOptions {
  u64 address = soc::map::kRam;           // where the image is loaded, if it leaves the choice
  bool retention = true;                  // the core keeps its state while it waits
  std::vector<std::string> choices = {};  // by name, of what a machine leaves open, as the chips on its board
};

class Machine {
 public:
  explicit Machine(std::string_view image, const MachineOptions& options = {});
  Machine(std::string_view image, const MachineOptions& options, soc::ChipOptions chip);
  Machine(const Machine&) = delete;
  virtual ~Machine();  // compiled once, and not with every test; those of derived machines, too

  soc::Chip chip;
  Session session;
};

}  // namespace host
