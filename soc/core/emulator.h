// The emulator's process. It is started by the constructor and needs some 30 ms until the monitor answers.
#pragma once
#include "soc/core/memory.h"

namespace soc {

class Emulator {
 public:
  explicit Emulator(const Memory& memory);
  ~Emulator();
  Emulator(const Emulator&) = delete;

  void resume();         // the monitor goes on
  void wait_for_exit();  // returns when the monitor has stopped the firmware for the next time

 private:
  Doorway& door_;
  int bell_, process_;
  u64 exits_ = 0;
};

}  // namespace soc
