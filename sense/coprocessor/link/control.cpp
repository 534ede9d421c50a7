#include "sense/coprocessor/link/control.h"

#include <algorithm>
#include <utility>

#include "kernel/crash.h"
#include "kernel/scheduler/lock.h"
#include "kernel/threads/semaphore.h"
#include "sense/coprocessor/link/wqn_comm.h"
#include "sense/platform/devices.h"
#include "sense/platform/service_device/peer_text.h"
#include "sense/platform/startup.h"

namespace {
constexpr s64 kAnswerTimeoutMicroseconds = 150'000;

struct {
  bool is_ready, has_version, is_switching_off;
  _ksq_semaphore ready, answer;
} control;

struct {
  _ksq_lock lock;
  u32 users;
} power;

void cvl_ctrl_ep_rx(const void* payload, u32 length, u32 opcode, u32) {
  constexpr u32 kMaxSize = 63;
  if (opcode == kSwitchOff && std::exchange(control.is_switching_off, false))
    ignore(KSQ_semaphore_signal(&control.answer));
  if (opcode != kVersionText) return;
  const u32 size = std::min(length, kMaxSize);
  std::copy_n(static_cast<const char*>(payload), size, peer_text_info);
  peer_text_info[size] = 0;
  control.has_version = true;
}

void announce_switch_off() { iop_smd_write_vec(kCoprocessorControl, nullptr, 0, kSwitchOff); }

void cvl_ctrl_ep_state(u32 state) {
  control.is_ready = state;
  if (!state) return;
  ignore(KSQ_semaphore_signal(&control.ready));
  // If the coprocessor has restarted before it answered kSwitchOff, this message is sent again.
  if (control.is_switching_off) announce_switch_off();
}

void wait_for(_ksq_semaphore& event) {
  if (KSQ_semaphore_wait_timeout(&event, kAnswerTimeoutMicroseconds) != KSQ_ST_OK)
    KSQ_abort("[WQN]: control endpoint timeout");
}

void switch_on_coprocessor() {
  power_coprocessor(true);
  coprocessor_outbox.wake();
  coprocessor_inbox.start_remote_processor();
  while (!control.is_ready) wait_for(control.ready);
  if (!control.has_version) iop_smd_write_vec(kCoprocessorControl, nullptr, 0, kVersionText);
}

void switch_off_coprocessor() {
  control.is_switching_off = true;
  announce_switch_off();
  wait_for(control.answer);
  power_coprocessor(false);
  wqn_comm_reset_endpoints();
}

bool wqn_control_init() {
  return wqn_comm_ep_attach(kCoprocessorControl, cvl_ctrl_ep_rx, cvl_ctrl_ep_state) == 0;
}
}  // namespace

REGISTER_START(coprocessor_control, wqn_control_init);

void add_coprocessor_user() {
  const LockGuard guard(power.lock);
  if (!power.users) switch_on_coprocessor();
  ++power.users;
}

void remove_coprocessor_user() {
  const LockGuard guard(power.lock);
  if (power.users == 1) switch_off_coprocessor();
  power.users -= power.users != 0;
}
