// The channel to the host with the firmware's own device, and the serial link to chips.
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/devices/window.h"
#include "sense/platform/devices.h"
#include "sense/platform/dock/tl_scm.h"
#include "sense/platform/links/mbox_ll.h"
#include "sense/platform/service_device/comm_device.h"
#include "sense/platform/startup.h"

namespace {
union SerialClock {
  static constexpr u64 offset = 0x50;
  u32 word = 0;
  Bit32<0> on;
};

bool start_host_channel() {
  if (!tl_scm_start() || !start_comm_device()) return false;
  mbox_ll_client_ready();
  return true;
}

// Whoever needs a channel of it finds out when he asks for one.
bool scm_ctrl_init() {
  if (_ksq_dev_control(&serial_interface, KSQ_DEV_INIT) != KSQ_ST_OK) return true;
  modify<SerialClock>(serial_interface, [](SerialClock& clock) { clock.on = 1; });
  ignore(_ksq_dev_control(&sequencer, KSQ_DEV_INIT));
  return true;
}

bool agpio_init() { return always_on_pins.start() == KSQ_ST_OK; }
}  // namespace

START(pins, agpio_init);
START(host_channel, start_host_channel);
START(sequencer, scm_ctrl_init);
