#include "sense/variants/second_generation/host_control/dma_power.h"

#include <cstring>
#include <utility>

#include "kernel/crash.h"
#include "kernel/devices/device.h"
#include "kernel/scheduler/lock.h"
#include "kernel/threads/semaphore.h"
#include "sense/platform/host_control.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/links/mbox_tl.h"
#include "sense/platform/timebase.h"
#include "sense/platform/votes.h"
#include "sense/variants/second_generation/host_control/protocol.h"

constinit const u32 kFirstDmaChannel = 14;
DmaPowerStatistics dma_power_statistics;

namespace {
u32 votes[kDmaPowerClientCount], on_count;
_ksq_lock vote_lock;  // protects the votes; also held while waiting for the answer
_ksq_semaphore answered;
bool has_begun;  // prepare_host_memory() has prepared the access to the host's memory
bool is_linked;  // the link has been open at least once

_ksq_lock request_lock;  // guards the variables below
bool is_requested;       // whether the clients need the power
// Whether the last request that the always-on processor has received was for power. False after its restart, and
// corrected if it refuses a request.
bool last_sent;
bool awaits_answer;   // whether a thread waits in await_answer()
u16 request_count;    // number of requests sent; an answer has the number of its request, counted from 0
bool has_lost_power;  // the always-on processor has restarted, and has not answered the repeated request yet

union HostMemoryAccess {  // shows whether copies to the host's memory are under way
  static constexpr u64 offset = 0;
  u32 word = 0;
  Bit32<13> in_use;
};
RegisterWindow host_path{0x2'3D28'0128, 4};
void set_host_path_in_use(bool on) {
  modify<HostMemoryAccess>(host_path, [on](HostMemoryAccess& path) { path.in_use = on; });
}

// Ends the wait in await_answer(), if a thread waits there.
void end_wait() {
  if (std::exchange(awaits_answer, false)) ignore(KSQ_semaphore_signal(&answered));
}

void send(bool on) {
  const DmaPowerRequest request{.time = microseconds_now(), .on = on};
  const auto message = std::as_bytes(std::span(&request, 1));
  const u32 failure = mbox_tl_send_hst_cmd(kCommInterface, kDmaPowerCommandType, message);
  last_sent = on && !failure;
  if (!failure) ++request_count;
  if (!failure || failure == kMboxNotRunning) return;  // on_link_opened() sends it instead
  ++dma_power_statistics.failed_requests;
  KSQ_abort("request failed");
}

// Sends a changed request. The always-on processor counts requests, so each change is sent exactly once. If nothing has
// changed, there will be no answer, so nothing has to wait for one.
void send_request() {
  if (last_sent != is_requested) return send(is_requested);
  has_lost_power = false;
  end_wait();
}

void gp_dma_power_answer(const Packet& answer) {
  u32 status;
  if (answer.type != kDmaPowerAnswerType || answer.payload.size() < sizeof status) {
    ++dma_power_statistics.wrong_answers;
    return;
  }
  std::memcpy(&status, answer.payload.data(), sizeof status);
  const LockGuard guard(request_lock);
  const bool is_late = answer.sequence != static_cast<u16>(request_count - 1);
  if (is_late) return;  // a later request may have changed the power since then
  if (status)
    last_sent = !last_sent;  // the request was refused, so the power is still in its previous state
  else
    has_lost_power = false;
  if (last_sent || !is_requested) end_wait();
}

void on_link_closed() {
  const LockGuard guard(request_lock);
  has_lost_power = is_requested;
  last_sent = false;
}

// While the link was closed, no request could be sent, and the answers to earlier ones are lost. There are three cases:
// - The power is needed: it is requested again. The answer also ends the wait for a lost one.
// - The power is not needed: send_request() ends the wait for a lost answer.
// - A thread has requested the power since the link opened: the answer is still to come.
void on_link_opened() {
  const LockGuard guard(request_lock);
  is_linked = true;
  if (!last_sent) send_request();
}

// Waits for the answer to a request. After each timeout, there are four cases:
// - The always-on processor has not read the request for power yet. The wait continues, since this processor would hang
//   if it accessed the DMA controller without power.
// - The request was read, but the answer is lost or late. So the power is released and requested again, which leaves the
//   number of requests that the always-on processor counts unchanged. Only the answer to the last request counts, so the
//   timeout doubles until even slow answers arrive in time.
// - The release of the power was not answered: send_request() ends the wait, since nothing depends on the answer.
// - The request was refused: send_request() repeats it, since nothing can be copied without power.
void await_answer() {
  s64 timeout = 400'000;  // in microseconds
  while (KSQ_semaphore_wait_timeout(&answered, timeout) != KSQ_ST_OK) {
    const LockGuard guard(request_lock);
    if (!awaits_answer) continue;  // the answer has arrived after the timeout
    if (is_requested && last_sent) {
      if (mbox_ll_has_unread_records(kCommInterface)) continue;
      send(false);
      timeout *= 2;
    }
    send_request();
  }
}

void request_power_change(bool on) {
  const u64 start = microseconds_now();
  {
    const LockGuard guard(request_lock);
    is_requested = on;
    awaits_answer = true;
    send_request();
  }
  await_answer();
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
  if (votes[client] == on || !is_linked) return;
  if (on ? on_count++ == 0 : --on_count == 0) request_power_change(on);
  votes[client] = on;
  if (comm_wake_mode != kWakeByNotification || votes[kWakeModeClient] || !on) return;
  votes[kWakeModeClient] = 1;
  ++on_count;
}

bool dram_is_reachable() {
  if (!has_begun || !gp_dma_power_ready()) return false;
  const LockGuard guard(request_lock);
  return !has_lost_power;
}

void dram_vote(u32 client, u32 on) {
  if (client != kDramDock) return;
  if (!on) set_host_path_in_use(false);
  gp_dma_power_request(kDockClient, on);
  if (on) set_host_path_in_use(true);
}

void end_dram_access() {
  if (KSQ_dev_map_registers(&host_path) == KSQ_ST_OK) set_host_path_in_use(false);
}
