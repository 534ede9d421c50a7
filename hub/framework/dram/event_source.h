// Event sources whose actions need the overlay or the host's memory, which are both in the system's DRAM. An action
// runs when the DRAM is powered.
#pragma once
#include "hub/framework/devices.h"
#include "hub/framework/dram/access.h"
#include "hub/framework/run_loops/wakeup_source.h"

constexpr u32 kDramTimeLimit = 500'000;  // in microseconds

// Runs its action once for all requests since the action's last run.
class DRAMRunLoopEventSource2 {
 public:
  template <auto function, typename Object>
  void setAction(Object* object, RunLoop& run_loop = HMX_main_runloop) {
    const auto act = [](void* target) -> u32 {
      DRAMAccess::acquire();
      (static_cast<Object*>(target)->*function)();
      DRAMAccess::release();
      return 0;
    };
    wake_.attach(act, object, run_loop);
  }
  void request() { wake_.request(); }

 private:
  IOPWakeupRunLoopEventSource wake_{dram_power_domain, kDramTimeLimit};
};

// Runs its action once for each request; the action can keep the DRAM powered when it returns. Until finish(), no other
// request is accepted and the image stays awake.
class DRAMRunLoopEventSource {
 public:
  void init(u32 (*action)(void* context), void* context, RunLoop& run_loop);

  bool request();  // can be called from any thread; returns false if the previous request has not finished
  void finish();   // releases the DRAM

  bool finishes_itself = true;

 private:
  enum State : u32 { idle, requested, running };

  u32 act();

  u32 (*action_)(void* context) = nullptr;
  void* context_ = nullptr;
  State state_ = idle;
  PowerDomain::Completion completion_{};
  RunLoopEventSource awake_{};
  _ksq_timer_call limit_{};
};
extern u32 HMX_dram_timeouts;  // number of times that switching the DRAM on took too long
