// The last steps before a low-power state, and the first ones after it.
#include <utility>

#include "kernel/core/interrupts.h"
#include "kernel/core/wait.h"
#include "kernel/host/management.h"
#include "kernel/memory/cache.h"
#include "kernel/platform/platform.h"
#include "kernel/platform/power_thread.h"
#include "kernel/power/machine.h"
#include "kernel/threads/thread.h"
#include "kernel/time/timer.h"
#include "kernel/trace/accounts.h"

namespace {
// Masks all interrupts before the core waits. An interrupt that arrives later still ends the wait, and is handled when
// the mask is removed.
class AllInterruptsGuard {
 public:
  AllInterruptsGuard() { KSQ_enable_fiq(false); }

 private:
  InterruptGuard irq_;
  // Masks asynchronous aborts. Also saves the mask of fast interrupts, before AllInterruptsGuard() changes it, and
  // restores it in the destructor.
  UnmeasuredInterruptGuard others_;
};

bool is_idle(const PowerStateMachine& power) {
  return !power.is_kept_awake() && !power.has_request() && _ksq_scheduler_has_only_caller();
}

void wait_with_saved_state() {
  if (_ksq_arch_hibernate()) _ksq_arch_wait_for_interrupt();
}

inline void wait_while_idle() {
  const bool uses_platform_wait = _ksq_power.platform_mode == KSQ_PLATFORM_WAITS;
  KSQ_platform_set_minimum_power_state(uses_platform_wait ? KSQ_MINIMUM_WAITING : KSQ_MINIMUM_IDLE);
  _ksq_timer_fall_asleep();
  if (uses_platform_wait)
    _ksq_platform_wait_for_interrupt();
  else if (_ksq_arch_has_retention()) [[likely]]
    _ksq_arch_wait_for_interrupt();
  else
    wait_with_saved_state();
  _ksq_timer_wake();
  KSQ_platform_set_minimum_power_state(KSQ_MINIMUM_RUNNING);
}

// Returns whether there is an unprocessed message from the host. Its interrupt was already handled before interrupts
// were masked, so it cannot end the wait.
bool has_new_host_message(u32 request) {
  return _ksq_power.requested != request || _ksq_power.changed_hosts || _ksq_mgmt_has_messages();
}

// Powers the core down or waits for an interrupt, and returns only after a wait. After a power-down, the core continues
// in _ksq_power_sleep, where _ksq_arch_hibernate returns a second time.
void power_down(u32 state) {
  _ksq_dcache_clean_whole();
  // Everything must be saved before this call, since the host may switch off the power as soon as it has received the
  // message.
  ignore(KSQ_platform_ack_local_power_state(state));
  if (state != KSQ_POWER_SLEEP || _ksq_power.deep_idle_mode != KSQ_DEEP_IDLE_WAITS) _ksq_arch_power_down();
  if (!has_new_host_message(state)) _ksq_arch_wait_for_interrupt();
}
}  // namespace

bool _ksq_power_idle(u32 state) {
  const AllInterruptsGuard masked;
  if (!is_idle(_ksq_power)) return false;
  const u32 entering = std::exchange(_ksq_power.entering, u32{KSQ_POWER_NAP});
  KSQ_platform_hibernate(state);
  wait_while_idle();
  KSQ_platform_resume(state);
  _ksq_power.entering = entering;
  return true;
}

void _ksq_power_nap() {
  PowerStateMachine& power = keep_address_in_register(_ksq_power);
  while (power.can_nap_without_callbacks()) {
    const u64 masks = _ksq_get_masks();
    _ksq_mask_all();
    if (!is_idle(power)) return _ksq_restore_masks(masks);
    const bool is_traced = _ksq_pulvo_active & kTracingActive;
    if (is_traced) [[unlikely]]
      _ksq_pulvo_interrupt_timing_start(true);
    power.entering = KSQ_POWER_NAP;
    _ksq_platform_begin_nap();
    wait_while_idle();
    _ksq_platform_end_nap();
    power.entering = power.state;
    if (is_traced) [[unlikely]]
      _ksq_pulvo_interrupt_timing_stop(true);
    _ksq_arch_take_interrupt(masks);
  }
}

void _ksq_power_sleep(u32 state) {
  const AllInterruptsGuard masked;
  KSQ_platform_hibernate(state);
  if (state == KSQ_POWER_OFF || _ksq_arch_hibernate()) power_down(state);
  KSQ_platform_set_minimum_power_state(KSQ_MINIMUM_RUNNING);
  KSQ_platform_resume(state);
}
