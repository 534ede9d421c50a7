// Coordinates the link between the host and the display firmware with the sleep of both. Before the host sleeps, all
// calls must end, and the firmware starts none until the host is awake again.
#pragma once
#include "common/types.h"
#include "display/library/event_source.h"

// Registers listeners: `local` is triggered when this core wakes up, `remote` when the host goes to sleep or wakes up.
// They may be null.
void link_register_power_callbacks(GXV::UPInterruptEventSource* local, GXV::UPInterruptEventSource* remote);
void link_unregister_power_callbacks();

void link_close_streams();  // waits until all calls have ended, except the one that the caller is serving
// Called for each call that the host makes. If the host had announced its sleep, the host's call shows that it stays
// awake, so the firmware may call the host again.
void link_handle_host_call();
// Closes or opens the gate that delays the host's sleep: the host can only go to sleep while the gate is open. The gate
// closes by itself whenever the host wakes up.
void link_set_power_gate(bool is_closed);

namespace GXV {

// Prepares the display for the host's sleep or for switching off this coprocessor.
class PYXPowerManager {
 public:
  static PYXPowerManager& instance();

  // When this function returns, only the host's call that requested this is still active. The firmware makes no further
  // calls until the host has slept and woken up, or until the host makes another call because it stays awake. If `full`
  // is true, the firmware makes no further calls at all.
  void quiesce(bool full);
};

}  // namespace GXV
