// Event sources whose actions need the system's DRAM. It contains the host's memory and the image's overlay, which is
// the code and data that the host loads there. An action runs when the DRAM is powered.
#pragma once
#include "hub/framework/devices.h"
#include "hub/framework/dram/access.h"
#include "hub/framework/run_loops/wakeup_source.h"

constexpr u32 kDramPowerUpTimeout = 500'000;  // in microseconds

// Runs its action once for all requests since the action's last run.
class DRAMRunLoopEventSource2 {
 public:
  template <auto function, typename Object>
  void setAction(Object* object, RunLoop& run_loop = HMX_main_runloop) {
    const auto run_action = [](void* target) -> u32 {
      DRAMAccess::acquire();
      (static_cast<Object*>(target)->*function)();
      DRAMAccess::release();
      return 0;
    };
    wake_.attach(run_action, object, run_loop);
  }
  void request() { wake_.request(); }

 private:
  IOPWakeupRunLoopEventSource wake_{dram_power_domain, kDramPowerUpTimeout};
};

// Runs its action once for each request. The DRAM stays powered and the image awake until finish(), and no other
// request is accepted before. If `finishes_itself` is false, the action's owner has to call finish(); otherwise it is
// called when the action returns.
class DRAMRunLoopEventSource {
 public:
  void init(u32 (*action)(void* context), void* context, RunLoop& run_loop);

  bool request();  // can be called from any thread; returns false if the previous request has not finished
  void finish();   // releases the DRAM

  bool finishes_itself = true;

 private:
  enum State : u32 { idle, requested, running };

  u32 run_action();

  u32 (*action_)(void* context) = nullptr;
  void* context_ = nullptr;
  State state_ = idle;
  PowerDomain::Completion completion_{};
  RunLoopEventSource awake_{};
  _ksq_timer_call limit_{};
};
extern u32 HMX_dram_timeouts;  // number of times that switching the DRAM on took too long
