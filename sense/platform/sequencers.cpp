#include "sense/platform/sequencers.h"

#include "kernel/devices/KSQ_device_methods.h"

namespace {
union SerialClock {
  static constexpr u64 offset = 0x50;
  u32 word = 0;
  Bit32<0> on;
};
}  // namespace

void start_sequencer(SerialInterface& link, Sequencer& sequencer) {
  if (_ksq_dev_control(&link, KSQ_DEV_INIT) != KSQ_ST_OK) return;
  modify<SerialClock>(link, [](SerialClock& clock) { clock.on = 1; });
  ignore(_ksq_dev_control(&sequencer, KSQ_DEV_INIT));
}
