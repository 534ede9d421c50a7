// Forwards the host's requests to a device that is connected to the second sensing coprocessor, and returns the
// device's answers and reports.
#include <algorithm>

#include "kernel/crash.h"
#include "sense/coprocessor/bridge/exchange.h"
#include "sense/merva/protocol.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/links/mbox_tl.h"
#include "sense/platform/startup.h"

namespace {
struct ReportIdRange {
  u8 first, last;
};
constexpr ReportIdRange kForwardedRequests[] = {{0x00, 0x0D}, {0x10, 0x17}, {0x20, 0x20}, {0x30, 0x33},
                                                {0x40, 0x48}, {0x82, 0x82}, {0xA0, 0xA1}, {0xF0, 0xF0},
                                                {0xF3, 0xF3}, {0xFF, 0xFF}};
bool is_forwarded(u8 report) {
  return std::ranges::any_of(kForwardedRequests, [report](const ReportIdRange& range) {
    return report >= range.first && report <= range.last;
  });
}

void clear_own_counters(u8 report) {
  if (report == BridgeCounterLayout::id) {
    bridge_counters = {};
    wqn_stats_reset();
  }
  if (report == BridgeCounterLayout::id || report == BridgeExchangeStatistics::id)
    clear_exchange_statistics();
}

u32 forward(std::span<u8> message, const HidHeader& request) {
  const u8* const report = &message[sizeof request];
  if (sizeof request + request.length > kForwardedMessageSize)
    return finish_answer(message, request, IoStatus::bad_argument);
  if (request.type == kHidSet && request.length > 1 && report[1] == kClearConfirmationValue)
    clear_own_counters(*report);
  wqn_hid_forward(*report, message.data());
  const HidHeader answer = hid_header(message);
  constexpr std::size_t kMaxSize = kForwardedMessageSize - sizeof answer;
  const u32 length = std::clamp<u32>(answer.length, 1, kMaxSize);
  return finish_answer(message, answer, answer.status, request.type == kHidSet ? 1 : length);
}

u32 wqn_hid_request_handler(std::span<u8> message, u32 length) {
  const HidHeader request = hid_header(message);
  if (is_forwarded(message[sizeof request])) return forward(message, request);
  return answer_hid_request(kCommonRequests, message, length);
}

u32 wqn_cal_write(u16 selector, comm_iovec* value) {
  if (value->length > kMaxCalibrationSize) KSQ_abort("cal_data size [%d] greater than max", value->length);
  return exchange_calibration(kWriteCalibration, selector, value->bytes, value->length).status;
}

u32 wqn_cal_read(u16 selector, comm_iovec* value) {
  // `value` refers to this answer after the function has returned. A single answer is sufficient, since the host's
  // requests are handled one at a time.
  static wqn_cal_msg answer;
  answer = exchange_calibration(kReadCalibration, selector, nullptr, 0);
  *value = {answer.data, std::min<u32>(answer.length, kMaxCalibrationSize)};
  return answer.status;
}

void wqn_state_query() { comm_iface_notify_state(kMerva, wqn_has_failed()); }

void count(bool clears) {
  const u32 argument = clears;
  if (!clears) wqn_comm_send(kPeerStatistics, &argument, sizeof argument);
  wqn_comm_send(kBridgeStatistics, &argument, sizeof argument);
  if (clears) wqn_comm_send(kPeerStatistics, &argument, sizeof argument);
}

constexpr hid_prop kProperties[] = {{hid_prop::property, 0, "device-name"},
                                    {hid_prop::property, 1, "board-rev"},
                                    {hid_prop::property, 0x8000, "cal-MvCl"}};

constexpr hid_device kDevice{.requests = {.rows = {}, .otherwise = wqn_hid_request_handler},
                             .reports = kMervaReportDescriptor,
                             .more = kProperties,
                             .write_data = wqn_cal_write,
                             .read_data = wqn_cal_read,
                             .trigger = wqn_state_query,
                             .count = count};

bool start_bridged_device() {
  constexpr u32 kMaxMessageSize = 256;
  if (!wqn_bridge_start()) return false;
  if (mbox_tl_iface_attach(kDetentInterface, {kMaxMessageSize, [](const Packet&) {}})) return false;
  return comm_iface_register(kMerva, &kDevice) == 0;
}
}  // namespace

REGISTER_START(bridged_device, start_bridged_device);
