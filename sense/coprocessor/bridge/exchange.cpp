#include "sense/coprocessor/bridge/exchange.h"

#include <algorithm>
#include <cstring>

#include "kernel/crash.h"
#include "kernel/scheduler/lock.h"
#include "kernel/threads/semaphore.h"
#include "sense/coprocessor/link/control.h"
#include "sense/coprocessor/link/wqn_comm.h"
#include "sense/merva/protocol.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/interfaces/statistics.h"
#include "sense/platform/links/mbox_tl.h"
#include "sense/platform/timebase.h"

BridgeCounters bridge_counters;

namespace {
constexpr s64 kAnswerTimeoutMicroseconds = 150'000;

volatile bool is_ready, has_restarted;
_ksq_semaphore ready, answered;
_ksq_lock exchanging;  // protects the answers
u8 reply[kForwardedMessageSize];
wqn_cal_msg latest_calibration;
u8 state;
BridgeExchangeStatistics times;
u8 bridge_statistics[36], peer_statistics[28];

struct ForwardedReport {
  u8 opcode;
  u8 flags;
};
constexpr ForwardedReport kForwardedReports[] = {{kDialReport, 4},
                                                 {kShortReport, kSendNotification},
                                                 {kSampleReport, kSendInBulk},
                                                 {kTraceReport, kSendInBulk},
                                                 {kRotationReport, kSendNotification}};

void copy(std::span<u8> to, const void* payload, u32 length) {
  std::copy_n(static_cast<const u8*>(payload), std::min(to.size(), std::size_t{length}), to.begin());
}
std::span<u8> bytes_of(auto& record) { return {reinterpret_cast<u8*>(&record), sizeof record}; }

void send_detent_command(const void* payload, u32 length) {
  const bool failed = mbox_tl_send_hst_cmd(kDetentInterface, kMervaDetentCommand,
                                           {static_cast<const std::byte*>(payload), length}) != 0;
  ++(failed ? bridge_counters.failed_detent_commands : bridge_counters.detent_commands);
}

// Adds the firmware's own counters to the bridged device's answer.
void add_firmware_counters_to_answer(u32 opcode) {
  const HidHeader header = hid_header(reply);
  if (header.length == 1) return;
  if (opcode == BridgeCounterLayout::id) {
    const auto& [failed, sent, not_sent] = bridge_counters;
    std::memcpy(reply + BridgeCounterLayout::first, &failed, sizeof failed);
    std::memcpy(reply + BridgeCounterLayout::others, &sent, sizeof sent);
    std::memcpy(reply + BridgeCounterLayout::others + sizeof sent, &not_sent, sizeof not_sent);
  } else if (opcode == BridgeExchangeStatistics::id) {
    std::memcpy(reply + BridgeExchangeStatistics::offset, &times, sizeof times);
  }
}

void wqn_msg_received(u32 opcode, const void* payload, u32 length) {
  switch (opcode) {
    case kStateQuery: copy(bytes_of(state), payload, length); return;
    case kReadCalibration:
    case kWriteCalibration: copy(bytes_of(latest_calibration), payload, length); return;
    case kPeerStatistics: copy(peer_statistics, payload, length); return;
    case kBridgeStatistics: copy(bridge_statistics, payload, length); return;
    default: copy(reply, payload, length); add_firmware_counters_to_answer(opcode);
  }
}

// Passes an unsolicited report of the bridged device on to the host. Returns false for other messages. The answer to a
// forwarded request can have the same opcode as such a report, but only answers have the length kForwardedMessageSize.
bool forward_report(u32 opcode, const void* payload, u32 length) {
  if (length == kForwardedMessageSize) return false;
  if (opcode == kDetentCommand) {
    send_detent_command(payload, length);
    return true;
  }
  const auto report = std::ranges::find(kForwardedReports, opcode, &ForwardedReport::opcode);
  if (report == std::end(kForwardedReports)) return false;
  if (comm_iface_send(kMerva, payload, length, report->flags)) ++bridge_counters.failed_reports;
  return true;
}

void wqn_crashlog_received(const void* payload, u32 length, u32 opcode, u32) {
  if (forward_report(opcode, payload, length)) return;
  wqn_msg_received(opcode, payload, length);
  ignore(KSQ_semaphore_signal(&answered));
}

void wqn_endpoint_ready(u32 is_registered) {
  is_ready = is_registered;
  if (!is_registered) has_restarted = true;
  ignore(KSQ_semaphore_signal(is_registered ? &ready : &answered));
}

bool await_endpoint_ready() {
  while (!is_ready)
    if (KSQ_semaphore_wait_timeout(&ready, kAnswerTimeoutMicroseconds) != KSQ_ST_OK) return false;
  return true;
}

void send_and_wait(u32 opcode, const void* payload, u32 length) {
  if (!await_endpoint_ready()) KSQ_abort("endpoint not ready");
  has_restarted = false;
  ignore(KSQ_semaphore_try(&answered));  // discards a late answer to an earlier request
  const bool is_sent = iop_smd_write_vec(kCoprocessorDevice, payload, length, opcode) == 0;
  if (has_restarted) return;
  if (!is_sent) KSQ_abort("wqn_comm_send error with opcode[%d]", opcode);
  if (KSQ_semaphore_wait_timeout(&answered, kAnswerTimeoutMicroseconds) != KSQ_ST_OK)
    KSQ_abort("wqn_comm_send timeout with opcode[%d] iop_smd_wr_bytes[%zu] pld[%d]", opcode,
              std::size_t{wqn_comm_rx_free()}, length > 9 ? static_cast<const u8*>(payload)[9] : 0);
}

// Repeats the request if the coprocessor was restarted meanwhile.
void exchange_messages(u32 opcode, const void* payload, u32 length) {
  const u64 start = microseconds_now();
  do {
    send_and_wait(opcode, payload, length);
  } while (has_restarted);
  times.longest_exchange = std::max(u64{times.longest_exchange}, microseconds_now() - start);
  ++times.exchanges;
}
}  // namespace

bool wqn_bridge_start() {
  if (wqn_comm_ep_attach(kCoprocessorDevice, wqn_crashlog_received, wqn_endpoint_ready)) return false;
  add_coprocessor_user();
  if (!await_endpoint_ready()) return false;
  comm_stats_add(kMerva, bridge_statistics);
  comm_stats_add(kMerva, peer_statistics);
  return true;
}

void wqn_comm_send(u32 opcode, const void* payload, u32 length) {
  const LockGuard guard(exchanging);
  exchange_messages(opcode, payload, length);
}

void wqn_hid_forward(u8 report, u8* message) {
  const LockGuard guard(exchanging);
  exchange_messages(report, message, kForwardedMessageSize);
  std::ranges::copy(reply, message);
  std::ranges::fill(reply, u8{0});
}

wqn_cal_msg exchange_calibration(BridgeMessage direction, u16 selector, const void* data, u32 length) {
  wqn_cal_msg message{.status = 0, .selector = selector, .data = {}, .length = length, .reserved = 0};
  if (length) std::memcpy(message.data, data, length);
  const LockGuard guard(exchanging);
  latest_calibration = message;
  exchange_messages(direction, &message, sizeof message);
  return latest_calibration;
}

bool wqn_has_failed() {
  wqn_comm_send(kStateQuery, nullptr, 0);
  return state;
}

void wqn_stats_reset() {
  constexpr u32 kReset = 1;
  std::ranges::fill(bridge_statistics, u8{0});
  wqn_comm_send(kBridgeStatistics, &kReset, sizeof kReset);
}

void wqn_peer_stats_clear() { std::ranges::fill(peer_statistics, u8{0}); }
void clear_exchange_statistics() { times = {}; }
