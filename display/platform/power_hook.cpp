#include "display/platform/power_hook.h"

#include "display/platform/devices.h"
#include "kernel/devices/window.h"
#include "kernel/platform/platform.h"
#include "kernel/power/power.h"

constinit bool display_uses_power_hook = false;

namespace {
constexpr u32 kPowerHookDeviceId = 74;

union PowerHookRegister {
  static constexpr u64 offset = 0;
  u32 word = 0;
  Bit32<7> is_running;
};
}  // namespace

void pyx_power_state_hook(u32 state) {
  if (!display_uses_power_hook) return;
  ignore(_ksq_pmgr_set_target_state(kPowerHookDeviceId, state));
  PowerHookRegister hook;
  hook.is_running = state == KSQ_MINIMUM_RUNNING;
  const bool is_deep_idle =
      state == KSQ_MINIMUM_IDLE && _ksq_power_get_platform_mode() == KSQ_PLATFORM_IDLE_AS_SLEEP;
  if (hook.is_running || is_deep_idle) write(power_hook_window, hook);
}

void KSQ_platform_set_minimum_power_state(u32 state) { pyx_power_state_hook(state); }
