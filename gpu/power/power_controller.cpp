#include "gpu/power/power_controller.h"

#include "gpu/memory/init_data.h"
#include "gpu/performance/registers.h"
#include "kernel/core/wait.h"
#include "kernel/platform/devices.h"
#include "kernel/platform/platform.h"

namespace {
using PowerAcknowledgement = WordRegister<0x50>;
union PowerRequests {
  static constexpr u32 offset = 0x54;
  u32 word = 0;
  Field32<1, 2> pending;
};
union CoprocessorIdle {
  static constexpr u32 offset = 0x58;
  u32 word = 0;
  Bit32<0> may_lose_power;
};
union PowerOption {
  static constexpr u32 offset = 0x4500;
  u32 word = 0;
  Field32<0, 7> value;
};
union CoprocessorOptions {
  static constexpr u32 offset = 0x14'0020;
  u64 word = 0;
  Bit64<23> host_option;
};
}  // namespace

void begin_power_control() {
  write(power_controller(), PowerAcknowledgement{1});
  modify<PowerRequests>(power_controller(), [](PowerRequests& requests) { requests.pending = 0; });
}

void apply_power_controller_option() {
  if (const u64 option = kpqConfiguration.power_controller_option)
    write(power_controller(), PowerOption{static_cast<u32>(option & Field32<0, 7>::mask)});
}

void kpqHALApplyCoprocessorOption() {
  if (kpqConfiguration.coprocessor_option)
    modify<CoprocessorOptions>(KSQ_dev_cjq, [](CoprocessorOptions& options) { options.host_option = 1; });
}

void KSQ_platform_set_minimum_power_state(u32 state) {
  const RegisterWindow window = power_controller();
  // The kernel already calls this before the host's configuration has arrived, which contains the registers' address.
  if (!window.base) return;
  const bool is_running = state == KSQ_MINIMUM_RUNNING;
  if (state == KSQ_MINIMUM_IDLE || (is_running && _ksq_wait_entries))
    modify<CoprocessorIdle>(window, [=](CoprocessorIdle& idle) { idle.may_lose_power = !is_running; });
  memory_barrier();
}
