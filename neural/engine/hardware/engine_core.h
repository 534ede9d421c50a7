// The core of the neural engine, without the task manager that feeds it.
#pragma once
#include "neural/engine/hardware/device_driver.h"

class CVrbNEDrv : public CDeviceDriver {
 public:
  CVrbNEDrv(Registers engine, Registers block);

  int Reset() override;  // discards the current work
  // Returns whether the core keeps the previous network's kernel, which an abort invalidates.
  bool isRewindMode() const;

 private:
  const Registers block_;
  const u32 revision_;
};
