#include "hub/sensors/systick.h"

#include "hub/framework/services/table.h"
#include "kernel/host/crashlog.h"

void SystickService::pause(bool run, SystickPauseReason reason) {
  const u32 bit = 1u << reason;
  run ? __atomic_fetch_and(&paused_, ~bit, __ATOMIC_ACQ_REL)
      : __atomic_fetch_or(&paused_, bit, __ATOMIC_ACQ_REL);
}

namespace {
constinit SystickService systick;
}
SERVICE(systick, systick);

SystickService& HMX_systick_service() {
  if (!systick.record) KSQ_abort("systick service is not available");
  return systick;
}
