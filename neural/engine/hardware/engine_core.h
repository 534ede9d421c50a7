// The core of the neural engine, without the task manager that feeds it.
#pragma once
#include "neural/engine/hardware/device_driver.h"

class CVrbNEDrv : public CDeviceDriver {
 public:
  CVrbNEDrv(Registers engine, Registers block);

  int Reset() override;  // discards the current work
  // Returns whether the core is in rewind mode, in which it keeps a network's kernel for the next network. An abort
  // makes this kernel invalid, so the core must then be reset.
  bool isRewindMode() const;

 private:
  const Registers block_;
  const u32 revision_;
};
