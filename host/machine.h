// An image together with the environment that it needs: its chip, its host and other peers that it talks to while it
// starts.
//
//   host::Machine machine("minimal");
//   machine.session.boot();
//
// Most images run on the default chip with a host that greets them on the management endpoint. The others have machines
// of their own (host/machines.h). A test must name the images from images/ that it uses in its first line, so that they
// are built:
//
//   // needs: images/minimal
#pragma once
#include "host/session.h"

namespace host {

struct MachineOptions {
  u64 address = chip::kRamAddress;        // load address, for images that run at any address
  bool retention = true;                  // the core keeps its state while it waits for interrupts
  std::vector<std::string> choices = {};  // names of optional hardware, such as the chips on the board
};

class Machine {
 public:
  explicit Machine(std::string_view image, const MachineOptions& options = {});
  Machine(std::string_view image, const MachineOptions& options, soc::ChipOptions chip);
  Machine(const Machine&) = delete;
  virtual ~Machine();  // defined in machine.cpp, so that tests need not compile the destructor

  soc::Chip chip;
  Session session;
};

}  // namespace host
