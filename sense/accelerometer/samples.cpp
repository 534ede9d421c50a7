#include "sense/accelerometer/samples.h"

#include <algorithm>
#include <span>

#include "kernel/scheduler/lock.h"
#include "sense/accelerometer/reports.h"

namespace {
_ksq_lock ring_lock;  // protects the ring
accel_sample ring[kAccelRingSize];
u32 stored, processed;  // total numbers of samples stored and processed

struct Client {
  accel_callback callback;
  accel_client settings;
} clients[3];
u32 client_count;
}  // namespace

u32 accel_store_sample(accel_sample& sample) {
  const LockGuard guard(ring_lock);
  const bool is_full = stored + 1 - processed >= kAccelRingSize;
  if (is_full) sample.flags |= accel_sample::kOverflow;
  ring[stored++ % kAccelRingSize] = sample;
  processed += is_full;
  return stored - processed;
}

bool accel_pop_unread_sample(accel_sample* sample) {
  const LockGuard guard(ring_lock);
  if (processed == stored) return false;
  *sample = ring[processed++ % kAccelRingSize];
  return true;
}

u32 accel_svc_sample_at(u32 n, accel_sample* sample) {
  const LockGuard guard(ring_lock);
  if (n >= std::min(stored, kAccelRingSize)) return 1;
  *sample = ring[(stored - 1 - n) % kAccelRingSize];
  return 0;
}

accel_adjacent_samples accel_svc_samples_around(u64 time) {
  const LockGuard guard(ring_lock);
  accel_adjacent_samples found;
  const accel_sample* after = nullptr;
  for (u32 n = 1; n <= std::min(stored, kAccelRingSize); ++n) {
    const accel_sample& sample = ring[(stored - n) % kAccelRingSize];
    if (sample.time <= time) {
      found.before = sample;
      break;
    }
    after = &sample;
  }
  if (after) found.after = *after;
  return found;
}

u32 accel_svc_register_client(accel_callback callback, accel_client client) {
  if (client_count == std::size(clients)) return 1;
  clients[client_count++] = {callback, client};
  return 0;
}

void accel_svc_client_enable(u8 client, u32 enable) {
  static u32 enabled;  // a bit for each client that this function has enabled
  const u32 bit = 1u << (client & 31);
  const auto all = std::span(clients).first(client_count);
  const auto found = std::ranges::find(all, client, [](const Client& each) { return each.settings.id; });
  if (found == all.end() || bool(enabled & bit) == bool(enable)) return;
  found->settings.enabled = enable != 0;
  enabled ^= bit;
  accel_send_client_report(0x45, enabled);
}

bool accel_svc_has_client(u8 client) {
  return std::ranges::any_of(std::span(clients).first(client_count),
                             [client](const Client& each) { return each.settings.id == client; });
}

void accel_svc_set_client_field(u8 client, AccelClientField field, u8 value) {
  for (Client& each : std::span(clients).first(client_count)) {
    if (each.settings.id != client) continue;
    (field == kAccelClientEnabled ? each.settings.enabled
                                  : each.settings.flags[field - kUnknownAccelClientFlag1]) = value;
  }
}

void accel_notify_clients(const accel_sample& sample) {
  for (const Client& client : std::span(clients).first(client_count))
    if (client.settings.enabled) client.callback(&sample);
}
