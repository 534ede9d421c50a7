// Starts the channel to the host, and then the service device. The host sets up the channel by requests to this device.
#include "sense/platform/devices.h"
#include "sense/platform/dock/tl_scm.h"
#include "sense/platform/links/mbox_ll.h"
#include "sense/platform/service_device/comm_device.h"
#include "sense/platform/startup.h"

namespace {
bool start_host_channel() {
  if (!tl_scm_start() || !start_comm_device()) return false;
  mbox_ll_on_clients_ready();
  return true;
}

bool agpio_init() { return always_on_pins.start() == KSQ_ST_OK; }
}  // namespace

REGISTER_START(pins, agpio_init);
REGISTER_START(host_channel, start_host_channel);
