// The host's commands for the GPU's power.
#include "gpu/memory/settings.h"
#include "gpu/power/power.h"
#include "gpu/requests/control.h"
#include "gpu/threads/events.h"

void set_idle_power_down(const GpuDeviceControlCommand& command) {
  kpqSettings.powers_down_when_idle = command.as<GpuSetIdlePowerDownCommand>().is_on;
  if (!kpqSettings.powers_down_when_idle) kpqPowerKick();
}

void write_back_power_tables(const GpuDeviceControlCommand&) {
  kpqPostEvent(kpqPower, 1 << kPowerTablesChanged);
}
void wake_power_thread(const GpuDeviceControlCommand&) { kpqPostEvent(kpqPower, 1 << kWakePowerThread); }
void request_power(const GpuDeviceControlCommand&) { kpqPostEvent(kpqPower, 1 << kHostRequestsPower); }
