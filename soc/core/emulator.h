// The emulator's process, which the monitor turns into a core. Starting one takes some 30 ms, so an emulator serves one
// core after the other.
#pragma once
#include <memory>

#include "soc/core/translations.h"

namespace soc {

class Emulator {
 public:
  Emulator();
  ~Emulator();
  Emulator(const Emulator&) = delete;

  SharedMemory memory;

  void begin_core();  // before the first start of the firmware
  void end_core();    // the memory reads zero again

  bool has_ended();  // also in a process forked from the one that started it

  // Lets the monitor go on until it stops the next time; for a bell only if the firmware does not get on.
  void run();

 private:
  void resume();
  void ring();
  void pass_bells();
  void wait_for_exit();
  bool has_exited() const;
  void sleep_until_exit();

  Doorway& door_ = memory.doorway();
  Translations translations_{memory};
  int bell_, process_;
  u64 exits_ = 0;
  bool has_begun_ = false, has_ended_ = false;
};

// An emulator for one core. It comes from an earlier core of this thread, if there is one, and is left to the next.
struct LeaveToNext {
  void operator()(Emulator* emulator) const;
};
using EmulatorLease = std::unique_ptr<Emulator, LeaveToNext>;
EmulatorLease lease_emulator();

}  // namespace soc
