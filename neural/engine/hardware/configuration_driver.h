// The engine's time, bus errors and interrupt sources. This generation of the engine has no registers for bus errors
// and interrupt sources: the errors always read 0, and enabling a source has no effect on the hardware.
#pragma once
#include "kernel/scheduler/lock.h"
#include "neural/engine/hardware/device_driver.h"
#include "neural/framework/reports/time_code.h"

using eUzraInterruptSource = u32;

class CConfigDrv : public CDeviceDriver {
 public:
  static constexpr u32 kSourceCount = 256;
  using Handler = int (*)(void* argument, u32 number, eUzraInterruptSource source);

  static CConfigDrv& Instance();  // created at the first call

  u32 ServiceRoutine(u32 number) const { return number; }
  // Returns 0 if there is no free entry.
  u32 InterruptRegister(eUzraInterruptSource source, Handler handler, void* argument);
  void InterruptUnregister(u32 id);
  void IRQSet(eUzraInterruptSource source) const;
  void IRQEnable(eUzraInterruptSource source, u32 bits) const;
  void IRQDisable(eUzraInterruptSource source, u32 bits) const;
  void Mask(eUzraInterruptSource source);  // must be called as often as `Unmask`
  void Unmask(eUzraInterruptSource source);

  void TimeCodeGet(u32* low, u32* high) const;
  u32 IspTimerFrequency() const { return ::IspTimestampFrequency(); }
  u32 IspTimestampFrequency() const { return IspTimerFrequency(); }
  u32 ClockToMicroSecondConvert(u32 ticks) const { return ::ClockToMicroSecondConvert(ticks); }

  u32 AXIRFEError() const { return 0; }
  u32 AXIRBEError() const { return 0; }
  u32 AXIWFEError() const { return 0; }
  u32 AXIWFEError2() const { return 0; }
  u32 AXIWBEError() const { return 0; }

 private:
  explicit CConfigDrv(Registers engine) : CDeviceDriver("Y59ConfigDrv", CRoot::Instance(), engine) {}

  static constexpr u32 kMaxHandlers = 8;
  struct RegisteredHandler {
    Handler handler;  // null: the entry is free
    void* argument;
  } handlers_[kMaxHandlers] = {};
  u32 unmasked_[kSourceCount] = {};  // number of `Unmask` calls
  _ksq_lock mutex_;
};
