// The engine's time, its bus errors and its interrupt sources. This generation has none of the last two, and all sources
// are alike: their registers change nothing.
#pragma once
#include "kernel/threads/lock.h"
#include "neural/engine/hardware/device_driver.h"
#include "neural/framework/reports/time_code.h"

using eUzraInterruptSource = u32;

class CConfigDrv : public CDeviceDriver {
 public:
  static constexpr u32 kSources = 256;
  using Handler = int (*)(void* argument, u32 number, eUzraInterruptSource source);

  static CConfigDrv& Instance();  // made when it is first asked for

  u32 ServiceRoutine(u32 number) const { return number; }
  u32 InterruptRegister(eUzraInterruptSource source, Handler handler, void* argument);  // 0: it cannot
  void InterruptUnregister(u32 id);
  void IRQSet(eUzraInterruptSource source) const;
  void IRQEnable(eUzraInterruptSource source, u32 bits) const;
  void IRQDisable(eUzraInterruptSource source, u32 bits) const;
  void Mask(eUzraInterruptSource source);  // as often as it was unmasked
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
  explicit CConfigDrv(Registers engine) : CDeviceDriver("Y59ConfigDrv", nullptr, engine) {}

  static constexpr u32 kHandlers = 8;
  struct Registered {
    Handler handler;  // null: free
    void* argument;
  } handlers_[kHandlers] = {};
  u32 unmasked_[kSources] = {};  // how often
  _ksq_lock mutex_;
};
