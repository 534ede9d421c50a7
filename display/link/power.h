// Handles the sleep of both sides. Before the host sleeps, all calls must end, and the firmware starts none until the
// host is awake again.
#pragma once
#include "common/types.h"
#include "display/library/event_source.h"

// Register listeners for the sleep and wake-up of this core and of the host. They may be null.
void link_register_power_callbacks(GXV::UPInterruptEventSource* local, GXV::UPInterruptEventSource* remote);
void link_unregister_power_callbacks();

void link_close_streams();  // waits for all calls except the one that the caller serves
// Called when the host makes a call, because the host then stays awake and the firmware may call it as well.
void link_host_calls();
// After each wake-up, the host must have the streams closed before it may sleep again.
void link_set_power_gate(bool is_closed);

namespace GXV {

// Prepares the display for the host's sleep or for switching off this coprocessor.
class PYXPowerManager {
 public:
  static PYXPowerManager& instance();

  // When this function returns, no call is active except the host's own one. The firmware starts no further calls until
  // the host has slept and woken up, or makes another call because it stays awake. If `full` is true, it starts none at
  // all.
  void quiesce(bool full);
};

}  // namespace GXV
