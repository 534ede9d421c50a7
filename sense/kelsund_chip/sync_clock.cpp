#include "sense/kelsund_chip/sync_clock.h"

#include "kernel/devices/device.h"
#include "kernel/threads/thread.h"

namespace {
RegisterWindow clock_block{0x2'4D07'8000, 0x28};

union PeriodRegister {
  static constexpr u64 offset = 0;
  u32 word = 0;
  Field32<0, 15> ticks;
};
union PhaseRegister {
  static constexpr u64 offset = 8;
  u32 word = 0;
  Field32<0, 15> ticks;
};
union HalfPeriodRegister {
  static constexpr u64 offset = 0x18;
  u32 word = 0;
  Field32<0, 15> ticks;
};
union ControlRegister {
  static constexpr u64 offset = 0x24;
  u32 word = 0;
  Bit32<1> runs;
  Bit32<4> updates;  // set until the hardware has applied the settings
};
}  // namespace

void kls_clock_init() {
  if (KSQ_dev_map_registers(&clock_block) != KSQ_ST_OK) return;
  ignore(kls_clock_set_period(kDefaultSyncPeriod));
  modify<PhaseRegister>(clock_block, [](PhaseRegister& phase) { phase.ticks = 0; });
  modify<HalfPeriodRegister>(clock_block,
                             [](HalfPeriodRegister& half) { half.ticks = kDefaultSyncPeriod / 2 - 1; });
  kls_clock_enable(false);  // if only this image has restarted, the clock can still run
}

CommStatus kls_clock_set_period(u32 period) {
  if (!clock_block.rdi_mapped) return CommStatus::unsupported;
  modify<PeriodRegister>(clock_block, [period](PeriodRegister& all) { all.ticks = period; });
  return CommStatus::ok;
}

void kls_clock_enable(u32 on) {
  constexpr s64 kPause = 100;  // in microseconds
  if (!clock_block.rdi_mapped) return;
  ControlRegister control = read<ControlRegister>(clock_block);
  if (on) {
    modify<ControlRegister>(clock_block, [](ControlRegister& all) { all.updates = 1; });
    while (read<ControlRegister>(clock_block).updates) KSQ_scheduler_pause(kPause);
  }
  control.runs = on;
  write(clock_block, control);
}
