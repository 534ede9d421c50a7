#include "hub/framework/dram/client.h"

#include "hub/framework/dram/event_source.h"
#include "hub/framework/log.h"
#include "hub/framework/logging/packed_log.h"
#include "hub/framework/trace/stream.h"

namespace {
constexpr u32 kClientCheckPeriod = 500'000;  // in microseconds

class DramClients {
 public:
  void init() {
    tick_.init<&DramClients::tick>(this);
    HMX_main_runloop.addEventSource(tick_);
    serve_.setAction<&DramClients::run_due_client_callbacks>(this);
  }

  void add(HMX_dram_client& client) {
    client.next = first;
    first = &client;
  }
  void start(HMX_dram_client& client) {
    if (client.is_active) return;
    client.countdown = kClientCheckPeriod;
    client.is_active = client.is_armed = true;
    if (active_++ == 0) tick_.signal_every(kClientCheckPeriod);
  }
  void stop(HMX_dram_client& client) {
    if (!client.is_active) return;
    client.is_active = false;
    if (--active_ == 0) tick_.stop();
  }

  _ksq_lock lock;                    // protects the list and all clients
  HMX_dram_client* first = nullptr;  // the newest client

 private:
  template <typename Use>
  void for_each_armed_client(Use use) {
    const LockGuard guard(lock);
    for (HMX_dram_client* client = first; client; client = client->next)
      if (client->is_active && client->is_armed) use(*client);
  }

  void tick() {
    bool is_due = false;
    for_each_armed_client([&](HMX_dram_client& client) {
      if (!client.countdown) return;
      if (client.countdown < kClientCheckPeriod) HMX_assert_fail(client.countdown);
      client.countdown -= kClientCheckPeriod;
      is_due |= client.countdown == 0;
    });
    if (is_due) serve_.request();
  }

  void run_due_client_callbacks() {
    for_each_armed_client([&](HMX_dram_client& client) {
      if (client.countdown) return;
      if (client.callback(client.context)) {
        dram_power_domain.enable();
        DRAMAccess::acquire();
        client.is_armed = false;
      }
      if (client.is_periodic)
        client.countdown = client.period;
      else
        stop(client);
    });
  }

  TimerRunLoopEventSource tick_{};
  DRAMRunLoopEventSource2 serve_;
  u32 active_ = 0;
};
constinit DramClients clients;

IoStatus update_client(HMX_dram_client* client, void (DramClients::*action)(HMX_dram_client&)) {
  if (!client) return IoStatus::bad_argument;
  if (!_hmx_dram_client_is_registered(client)) return IoStatus::not_found;
  const LockGuard guard(clients.lock);
  (clients.*action)(*client);
  return IoStatus::ok;
}
}  // namespace

bool _hmx_dram_client_is_registered(const HMX_dram_client* client) {
  const LockGuard guard(clients.lock);
  const HMX_dram_client* at = clients.first;
  while (at && at != client) at = at->next;
  return at;
}

IoStatus HMX_dram_client_init(HMX_dram_client* client, HMX_dram_client::Callback callback, void* context) {
  if (!client || !callback) return IoStatus::bad_argument;
  if (_hmx_dram_client_is_registered(client)) return IoStatus::not_permitted;
  *client = {.callback = callback, .context = context};
  const LockGuard guard(clients.lock);
  clients.add(*client);
  return IoStatus::ok;
}

IoStatus HMX_dram_client_run(HMX_dram_client* client) { return update_client(client, &DramClients::start); }
IoStatus HMX_dram_client_stop(HMX_dram_client* client) { return update_client(client, &DramClients::stop); }

void HMX_dram_client_platform_init() {
  BEV_oslog_init();
  BEV_pulvo_init();
  clients.init();
  HMX_log(1, "BEV platform dram client initialized");
  HMX_os_log(kLogDebug, "BEV platform dram client initialized");
}
