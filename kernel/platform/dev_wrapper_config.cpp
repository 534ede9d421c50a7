#include "kernel/platform/dev_wrapper_config.h"

#include "kernel/devices/method_run.h"

KSQ_METHODS kWrapperConfigurationMethods[4] = {method<&CoreWrapperConfiguration::control>,
                                               _ksq_dev_bad_method, _ksq_dev_bad_method, _ksq_dev_bad_method};

namespace {
union ClockControl {
  static constexpr u64 offset = 0x40;
  u32 word = 0;
  Bit32<0> enabled;
  Field32<8, 15> idle_delay;
  Field32<16, 19> divider;
};
union ClockControl2 {
  static constexpr u64 offset = 0x80;
  u32 word = 0;
  Bit32<0> enabled;
};
union ClockGating {
  static constexpr u64 offset = 0x1000;
  u32 word = 0;
  Bit32<10> automatic;
};
union BusControl {
  static constexpr u64 offset = 0x2030;
  u32 word = 0;
  Bit32<0> enabled;
  Field32<29, 30> requests;
};
}  // namespace

void CoreWrapperConfiguration::apply() {
  const Registers registers(*this);
  modify<ClockControl>(registers, [&](ClockControl& clocking) {
    clocking.enabled = settings.enabled;
    clocking.idle_delay = settings.idle_delay;
    clocking.divider = settings.divider;
  });
  modify<ClockGating>(registers, [&](ClockGating& gating) { gating.automatic = settings.automatic_gating; });
  modify<BusControl>(registers, [](BusControl& bus) {
    bus.enabled = 1;
    bus.requests = 3;
  });
}

void CoreWrapperConfiguration::save() {
  const auto clocking = read<ClockControl>(*this);
  settings.enabled = clocking.enabled;
  settings.idle_delay = clocking.idle_delay;
  settings.divider = clocking.divider;
}

void CoreWrapperConfiguration::enable(bool on, bool second) {
  if (second)
    modify<ClockControl2>(*this, [&](ClockControl2& clocking) { clocking.enabled = on; });
  else
    modify<ClockControl>(*this, [&](ClockControl& clocking) { clocking.enabled = on; });
}

KSQ_status CoreWrapperConfiguration::control(u32 selector, u64 argument, void* result) {
  const auto value = static_cast<u32>(argument);
  switch (selector) {
    case KSQ_DEV_INIT:
      if (const KSQ_status status = KSQ_dev_map_registers(this)) return status;
      apply();
      break;
    case KSQ_DEV_STOP:
    case KSQ_DEV_RESET:
    case KSQ_WRAPPER_NOTHING: break;
    case KSQ_DEV_IDLE: save(); break;
    case KSQ_DEV_WAKE: apply(); break;
    case KSQ_WRAPPER_ENABLE: enable(argument, reinterpret_cast<u64>(result) & 1); break;
    case KSQ_WRAPPER_IDLE_DELAY:
      modify<ClockControl>(*this, [&](ClockControl& to) { to.idle_delay = value; });
      break;
    case KSQ_WRAPPER_DIVIDER:
      modify<ClockControl>(*this, [&](ClockControl& to) { to.divider = value; });
      break;
    default: return _ksq_dev_common_control(kWrapperConfigurationMethods, selector, argument, result);
  }
  return KSQ_ST_OK;
}
