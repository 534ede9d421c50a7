// The power of the second sensing coprocessor. On models without this coprocessor, its power stays off.
#include "kernel/devices/device.h"
#include "kernel/image/patches.h"
#include "sense/coprocessor/link/control.h"
#include "sense/platform/devices.h"
#include "sense/platform/startup.h"

namespace {
union PowerState {
  static constexpr u64 offset = 0;
  u32 word = 0;
  Field32<0, 3> target;
  Field32<4, 7> actual;
  Bit32<13> bit13;
};
constexpr u32 kPowerOffState = 0, kPowerOnState = 15;

RegisterWindow coprocessor{0x2'3D28'01A0, 4};

bool pwr_wqn_init() {
  if (KSQ_dev_map_registers(&coprocessor) != KSQ_ST_OK) return false;
  power_coprocessor(false);
  return true;
}
}  // namespace

REGISTER_START(coprocessor_power, pwr_wqn_init);

void power_coprocessor(bool on) {
  modify<PowerState>(coprocessor, [on](PowerState& power) {
    power.target = on ? kPowerOnState : kPowerOffState;
    if (on) power.bit13 = 1;
  });
  while (on && read<PowerState>(coprocessor).actual != kPowerOnState) {
  }
}

// Returns the coprocessor's interrupt line, which differs on early chips.
u32 coprocessor_interrupt_line() {
  constexpr u32 kFirstRevision = 0x10;
  return __ksq_patch_KSQ_soc_revision.read() >= kFirstRevision ? 0x1'002C : 0x1'003F;
}
