// The emulator's process. It is started by the constructor and needs some 30 ms until the monitor answers.
#pragma once
#include "soc/core/memory.h"

namespace soc {

class Emulator {
 public:
  explicit Emulator(const Memory& memory);
  ~Emulator();
  Emulator(const Emulator&) = delete;

  void run();  // lets the monitor go on until it stops the next time

 private:
  void resume();
  void wait_for_exit();

  Doorway& door_;
  int bell_, process_;
  u64 exits_ = 0;
};

}  // namespace soc
