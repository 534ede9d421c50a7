// Puts the core to sleep and wakes it up. The host controls the core's power. The firmware notifies the host with the
// handshake word.
#include "kernel/core/interrupts.h"
#include "kernel/core/wait.h"
#include "kernel/memory/cache.h"
#include "kernel/platform/platform.h"
#include "kernel/protocol/power_state.h"
#include "neural/framework/platform/platform_environment.h"

void CPlatformEnvironment::Idle() {
  for (;;) {
    const u64 masks = _ksq_get_masks();
    _ksq_mask_all();
    _ksq_platform_account_sleep();
    _ksq_platform_wait_for_interrupt();
    _ksq_platform_account_waking();
    _ksq_arch_take_interrupt(masks);
  }
}

void CPlatformEnvironment::SuspendHookSet(SuspendHook hook, void* argument) {
  suspend_hook_ = hook;
  suspend_argument_ = argument;
}

void CPlatformEnvironment::Suspend() {
  if (suspend_hook_) suspend_hook_(suspend_argument_, 0);
  {
    const InterruptGuard masked;
    const bool fiq = KSQ_enable_fiq(false);
    KSQ_platform_hibernate(KSQ_POWER_SLEEP);
    if (_ksq_arch_hibernate()) power_down();
    KSQ_platform_resume(KSQ_POWER_SLEEP);
    KSQ_enable_fiq(fiq);
  }
  if (suspend_hook_) suspend_hook_(suspend_argument_, 1);
  channels.handle_lost_doorbells();
  scratch_.Write(kScratchHandshake, kHandshakeValue);
}

void CPlatformEnvironment::Shutdown() {
  KSQ_disable_all_interrupts();
  KSQ_enable_fiq(false);
  timer_.Stop();
  KSQ_platform_hibernate(KSQ_POWER_OFF);
  power_down();
}

void CPlatformEnvironment::power_down() {
  KSQ_dcache_clean_invalidate_whole();
  scratch_.Write(kScratchAsleep, kHandshakeValue);
  finish_register_accesses();
  _ksq_arch_power_down();
}
