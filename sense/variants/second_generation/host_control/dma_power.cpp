#include "sense/variants/second_generation/host_control/dma_power.h"

#include <cstring>

#include "kernel/crash.h"
#include "kernel/devices/device.h"
#include "kernel/scheduler/lock.h"
#include "kernel/threads/semaphore.h"
#include "sense/platform/dock/host_ring.h"
#include "sense/platform/host_control.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/links/mbox_tl.h"
#include "sense/platform/timebase.h"
#include "sense/platform/votes.h"
#include "sense/variants/second_generation/host_control/protocol.h"

constinit const u32 kFirstDmaChannel = 14;
DmaPowerStatistics dma_power_statistics;

namespace {
u32 votes;            // has a bit for each client that needs the power
_ksq_lock vote_lock;  // protects the votes; also held while waiting for the answer
_ksq_semaphore answered;
bool has_begun;  // prepare_host_memory() has prepared the access to the host's memory
bool is_linked;  // the link has been open at least once

_ksq_lock request_lock;  // guards the variables below
bool is_requested;       // whether the clients need the power
bool last_sent;  // the last request that the always-on processor has received; false after its restart
u32 unanswered;  // number of requests without an answer

union HostMemoryAccess {  // shows whether copies to the host's memory are under way
  static constexpr u64 offset = 0;
  u32 word = 0;
  Bit32<13> in_use;
};
RegisterWindow host_path{0x2'3D28'0128, 4};
void set_host_path_in_use(bool on) {
  modify<HostMemoryAccess>(host_path, [on](HostMemoryAccess& path) { path.in_use = on; });
}

// The always-on processor counts requests, so each change is sent exactly once. Called with `request_lock` held.
void send_request() {
  if (last_sent == is_requested) return;
  const DmaPowerRequest request{.time = microseconds_now(), .on = is_requested};
  const auto message = std::as_bytes(std::span(&request, 1));
  const u32 failure = mbox_tl_send_hst_cmd(kCommInterface, kDmaPowerCommandType, message);
  if (failure == kMboxNotRunning) return;  // on_link_opened() sends it instead
  if (failure) {
    ++dma_power_statistics.failed_requests;
    KSQ_abort("request failed");
  }
  last_sent = is_requested;
  ++unanswered;
}

void gp_dma_power_answer(const Packet& answer) {
  u32 status;
  if (answer.type != kDmaPowerAnswerType || answer.payload.size() < sizeof status) {
    ++dma_power_statistics.wrong_answers;
    return;
  }
  std::memcpy(&status, answer.payload.data(), sizeof status);
  const LockGuard guard(request_lock);
  if (unanswered) --unanswered;
  if (status) last_sent = !last_sent;  // the request was refused, so the power is still in its previous state
  ignore(KSQ_semaphore_signal(&answered));
}

// The always-on processor has restarted, so it has lost all requests.
void on_link_closed() {
  const LockGuard guard(request_lock);
  last_sent = false;
  unanswered = 0;
  tl_scm_dma_lost_power();
  ignore(KSQ_semaphore_signal(&answered));
}

void on_link_opened() {
  const LockGuard guard(request_lock);
  is_linked = true;
  send_request();
}

bool is_power_as_requested() {
  const LockGuard guard(request_lock);
  return last_sent == is_requested && !unanswered;
}

// Waits without a time limit, since this processor would hang if it accessed the DMA controller without power.
void await_power() {
  constexpr s64 kCheckInterval = 400'000;  // in microseconds
  while (!is_power_as_requested()) {
    if (KSQ_semaphore_wait_timeout(&answered, kCheckInterval) == KSQ_ST_OK) continue;
    if (!gp_dma_power_ready()) continue;  // this check also detects a restart of the always-on processor
    const LockGuard guard(request_lock);
    send_request();  // repeats a refused request
  }
}

void request_power_change(bool on) {
  const u64 start = microseconds_now();
  {
    const LockGuard guard(request_lock);
    is_requested = on;
    send_request();
  }
  await_power();
  const u64 now = microseconds_now(), duration = now - start;
  if (duration <= dma_power_statistics.slowest) return;
  dma_power_statistics.slowest_began = start;
  dma_power_statistics.slowest_ended = now;
  dma_power_statistics.slowest = duration;
}
}  // namespace

bool prepare_host_memory() {
  if (KSQ_dev_map_registers(&host_path) != KSQ_ST_OK) return false;
  dma_power_statistics = {};
  constexpr u32 kMaxAnswerSize = 256;
  if (mbox_tl_iface_attach(kCommInterface,
                           {kMaxAnswerSize, gp_dma_power_answer, on_link_closed, on_link_opened}))
    KSQ_abort("%s: failed to register comm iface", "pwr_gp_dma_init");
  is_linked = is_linked || gp_dma_power_ready();
  has_begun = true;
  gp_dma_power_mode_changed(comm_wake_mode);
  return true;
}

bool gp_dma_power_ready() { return mbox_ll_is_open(kCommInterface); }

void gp_dma_power_mode_changed(u32 mode) {
  if (has_begun && mode) gp_dma_power_request(kWakeModeClient, mode == kWakeByNotification);
}

// Votes are ignored until the link has opened for the first time. If the vote for kWakeByNotification was lost in this
// way, the next vote of another client adds it.
void gp_dma_power_request(u32 client, u32 on) {
  const LockGuard guard(vote_lock);
  if (!is_linked) return;
  const u32 before = votes, vote = 1u << client;
  votes = on ? votes | vote : votes & ~vote;
  if (on && comm_wake_mode == kWakeByNotification) votes |= 1u << kWakeModeClient;
  if ((votes != 0) != (before != 0)) request_power_change(on);
  if (on) await_power();  // the always-on processor may have restarted since the power was granted
}

bool dram_is_reachable() { return has_begun && gp_dma_power_ready(); }

void dram_vote(u32 client, u32 on) {
  if (client != kDramDock) return;
  if (!on) set_host_path_in_use(false);
  gp_dma_power_request(kDockClient, on);
  if (on) set_host_path_in_use(true);
}

void end_dram_access() {
  if (KSQ_dev_map_registers(&host_path) == KSQ_ST_OK) set_host_path_in_use(false);
}
