#include "display/link/power.h"

#include "display/link/stream.h"
#include "kernel/power/power.h"

namespace {
GXV::UPInterruptEventSource *local_listener = nullptr, *remote_listener = nullptr;
// Whether the host's transition to sleep is delayed; protected by the gate of the link.
bool power_gate = false;
// Whether the host has announced that it will sleep and has made no call since then; protected by the gate of the link.
bool is_host_falling_asleep = false;

void trigger(GXV::UPInterruptEventSource* listener) {
  if (listener) listener->trigger();
}

void link_power_callback(void*, const KSQ_power_change& change) {
  if (change.begins_sleep) link_suspended = true;
  if (!change.ends_sleep) return;
  link_suspended = false;
  trigger(local_listener);
}

// Stores whether the host is awake. While the host sleeps, reports to it are held back, and calls to it wait until a
// stream is open again.
void record_host_awake(bool is_awake) {
  link_resumed = is_awake;
  for (LinkStream& stream : link.streams[kLocalSide]) stream.is_closed = !is_awake;
  if (is_awake) UPWorkloop::commandWakeup(&link.stream_freed);
}

void on_host_awake() {
  power_gate = true;
  is_host_falling_asleep = false;
  record_host_awake(true);
}

void link_route_power_callback(void*, const KSQ_power_change& change) {
  // The previous state may also be "on", if the host has called `quiesce` and then reverted its sleep at once.
  const bool is_awake = change.to == KSQ_POWER_ON;
  if (!is_awake && !change.begins_sleep) return;
  link_resumed = is_awake;
  link.workloop.runAction([&] {
    if (!link.region) return;
    if (is_awake) {
      on_host_awake();
      return;
    }
    // Only a transition to sleep waits until the host has called `quiesce`. A host that is being switched off may be
    // unable to call it.
    while (power_gate && change.to == KSQ_POWER_SLEEP) link.workloop.commandSleep(&power_gate);
    is_host_falling_asleep = false;
    record_host_awake(false);
  });
  trigger(remote_listener);
}
}  // namespace

void link_register_power_callbacks(GXV::UPInterruptEventSource* local, GXV::UPInterruptEventSource* remote) {
  local_listener = local;
  remote_listener = remote;
  KSQ_require(_ksq_power_register_sleep_callback(link_power_callback, nullptr));
  KSQ_require(_ksq_power_register_route_callback(0, link_route_power_callback, nullptr));
  link_resumed = KSQ_power_remote_state() == KSQ_POWER_ON;
}

void link_unregister_power_callbacks() {
  if (_ksq_power_unregister_callback(link_power_callback) != KSQ_ST_OK ||
      _ksq_power_unregister_callback(link_route_power_callback) != KSQ_ST_OK)
    return;
  local_listener = remote_listener = nullptr;
  // While this flag is set, the next call of the host opens the streams again (link_handle_host_call). This must not
  // happen from now on.
  is_host_falling_asleep = false;
}

void link_close_streams() {
  const _ksq_thread* const caller = _ksq_thread_get_current_thread_pointer();
  link.workloop.runAction([&] {
    for (auto& side : link.streams)
      for (LinkStream& stream : side) {
        while (stream.in_use && stream.owner != caller) link.workloop.commandSleep(&link.stream_freed);
        stream.is_closed = &side == &link.streams[kLocalSide];
      }
    __atomic_store_n(&is_host_falling_asleep, true, __ATOMIC_RELAXED);
  });
}

void link_handle_host_call() {
  if (!__atomic_load_n(&is_host_falling_asleep, __ATOMIC_RELAXED)) return;
  link.workloop.runAction([] {
    if (!std::exchange(is_host_falling_asleep, false)) return;
    record_host_awake(true);
    trigger(remote_listener);
  });
}

bool link_accepts_calls() { return link_calls_allowed && link_resumed; }

void link_set_power_gate(bool is_closed) {
  link.workloop.runAction([&] {
    power_gate = is_closed;
    if (is_closed) return;
    link_resumed = false;
    UPWorkloop::commandWakeup(&power_gate);
  });
}

namespace GXV {

PYXPowerManager& PYXPowerManager::instance() {
  static PYXPowerManager manager;
  return manager;
}

void PYXPowerManager::quiesce(bool full) {
  // link_set_power_gate() is called in the same action that closes the streams, so that no call of the host is handled
  // in between. After such a call, link_handle_host_call() would assume that the host stays awake, and open the
  // streams.
  link.workloop.runAction([] {
    link_close_streams();
    link_set_power_gate(false);
  });
  if (full) link_unregister_power_callbacks();
}

}  // namespace GXV
