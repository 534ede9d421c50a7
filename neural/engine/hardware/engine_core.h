// The core of the neural engine, apart from the task manager in front of it.
#pragma once
#include "neural/engine/hardware/device_driver.h"

class CVrbNEDrv : public CDeviceDriver {
 public:
  CVrbNEDrv(Registers engine, Registers block);

  int Reset() override;       // what it was doing is lost
  bool isRewindMode() const;  // it keeps the previous network's kernel, which an abort spoils

 private:
  const Registers block_;
  const u32 revision_;
};
