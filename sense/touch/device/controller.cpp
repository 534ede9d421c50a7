#include "sense/touch/device/controller.h"

#include <algorithm>
#include <cstring>

#include "kernel/threads/thread.h"
#include "kernel/time/timer.h"
#include "sense/platform/dock/host_ring.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/touch/device/kind.h"
#include "sense/touch/device/log.h"

bool tulvo_sensor_up;

u32 tulvo_ctl_request(std::span<u8> message, u32 length) {
  const HidHeader header = hid_header(message);
  if (!tulvo_sensor_up) {
    ++_tulvo_log.early_requests;
    return finish_answer(message, header, IoStatus::no_device);
  }
  if (header.length > kMaxControlRequestSize) {
    ++_tulvo_log.too_long_requests;
    return finish_answer(message, header, IoStatus::bad_argument);
  }
  return zembla_ctl_xfer(message, length);
}

bool ControllerRequest::send(HidMessageType type, u8 report, std::span<const u8> sent) {
  constexpr u32 kTries = 200, kPause = 1000;  // kPause is in microseconds
  const HidHeader header{.type = type, .length = static_cast<u16>(1 + sent.size())};
  message_[sizeof header] = report;
  std::ranges::copy(sent, message_ + sizeof header + 1);
  HidHeader answer;
  for (u32 i = 0; i < kTries; ++i) {
    if (i) KSQ_scheduler_pause(kPause);
    std::memcpy(message_, &header, sizeof header);
    tulvo_ctl_request(message_, sizeof header + header.length);
    answer = hid_header(message_);
    const bool is_busy = answer.status == IoStatus::no_device && tulvo_sensor_up && is_zembla_enabled();
    if (!is_busy) break;
  }
  status = answer.status;
  data = std::span(message_).subspan(sizeof answer + 1, answer.length ? answer.length - 1u : 0);
  return status == IoStatus::ok;
}

bool ControllerRequest::set(u8 report, std::initializer_list<u8> data) {
  return send(kHidSet, report, {data.begin(), data.size()});
}
bool ControllerRequest::set(u8 report, u32 value) {
  u8 bytes[sizeof value];
  std::memcpy(bytes, &value, sizeof value);
  return send(kHidSet, report, bytes);
}
bool ControllerRequest::get(u8 report) { return send(kHidGet, report, {}); }

// Repeats the request until it is sent, since there may be no room for it while the host sleeps.
static void send_reset_request(void* = nullptr) {
  constexpr u64 kPause = 100'000;  // in microseconds
  constexpr u8 kRequest[20] = {0xA0, 1, 0xA7}, kNothing[4] = {};
  static _ksq_timer_call again{.callback = send_reset_request};
  if (tulvo_sensor_up) return;  // the controller has announced itself since, so it has already restarted
  if (comm_iface_send(kComm, kRequest, sizeof kRequest, kSendNotification)) {
    ++_tulvo_log.failed_reset_requests;
    KSQ_timer_call_after(&again, kPause);
    return;
  }
  if (!_comm_dock_ch_override) comm_iface_send(kComm, kNothing, sizeof kNothing, kSendImmediately);
}

void tulvo_reset_request() {
  ++_tulvo_log.reset_requests;
  ++touch_statistics().front();
  tulvo_sensor_up = false;
  send_reset_request();
}
