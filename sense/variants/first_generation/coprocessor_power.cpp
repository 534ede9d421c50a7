// Switches the second sensing coprocessor on and off. The coprocessor can only be switched on after `neighbour`, the
// processor with the preceding power register, has been on once. Therefore the neighbour is switched on briefly at the
// start.
#include "kernel/crash.h"
#include "kernel/devices/device.h"
#include "sense/coprocessor/link/control.h"
#include "sense/platform/devices.h"
#include "sense/platform/startup.h"

namespace {
union PowerState {
  static constexpr u64 offset = 0;
  u32 word = 0;
  Field32<0, 3> target;
  Field32<4, 7> actual;
  Bit32<28> request;
};
constexpr u32 kPowerOffState = 0, kPowerOnState = 15;

union Isolation {
  static constexpr u64 offset = 0x9'C200;
  u32 word = 0;
  Field32<28, 29> lifted;
};

RegisterWindow neighbour{0x2'3D28'C020, 4}, coprocessor{0x2'3D28'C028, 4};

void set_power(const RegisterWindow& processor, u32 state) {
  modify<PowerState>(processor, [state](PowerState& power) { power.target = state; });
}
void power_up(const RegisterWindow& processor) {
  modify<PowerState>(processor, [](PowerState& power) {
    power.target = kPowerOnState;
    power.request = 0;
  });
  while (read<PowerState>(processor).actual != kPowerOnState) {
  }
}

bool pwr_wqn_init() {
  if (KSQ_dev_map_registers(&neighbour) != KSQ_ST_OK) return false;
  if (KSQ_dev_map_registers(&coprocessor) != KSQ_ST_OK) KSQ_abort("pwr_wqn1_init failed");
  power_coprocessor(false);  // after a restart of this image, the coprocessor still runs and sends messages
  power_up(neighbour);
  modify<Isolation>(KSQ_dev_pmgr, [](Isolation& isolation) { isolation.lifted = 3; });
  set_power(neighbour, kPowerOffState);
  return true;
}
}  // namespace

REGISTER_START(coprocessor_power, pwr_wqn_init);

void power_coprocessor(bool on) {
  if (!on) {
    set_power(coprocessor, kPowerOffState);
    return;
  }
  power_up(coprocessor);
  modify<PowerState>(coprocessor, [](PowerState& power) { power.request = 1; });
}

u32 coprocessor_interrupt_line() { return 0x1'002B; }
