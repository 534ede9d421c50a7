// The link while either side sleeps. Before the host goes to sleep it has all calls ended, and none of the firmware's
// begins until it is back.
#pragma once
#include "common/types.h"
#include "display/library/event_source.h"

// Who is told, besides, that this core or the host has gone to sleep or woken up. Null: nobody.
void link_register_power_callbacks(GXV::UPInterruptEventSource* local, GXV::UPInterruptEventSource* remote);
void link_unregister_power_callbacks();

void link_close_streams();  // waits for the calls under way, except the one that the caller serves
void link_host_calls();     // so it has changed its mind, and the firmware may call it, too
// Once the host has woken up again, it has to have the streams closed before it may sleep.
void link_set_power_gate(bool is_closed);

namespace GXV {

// How the host prepares the display for its own sleep, or for the end of this coprocessor's power.
class PYXPowerManager {
 public:
  static PYXPowerManager& instance();

  // When it returns, no call is under way but the host's own, and the firmware begins none until the host has slept and
  // woken up, or calls again because it stays awake. After a full one it never does.
  void quiesce(bool full);
};

}  // namespace GXV
