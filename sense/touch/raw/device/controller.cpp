#include "sense/touch/raw/device/controller.h"

#include <cstring>

#include "kernel/host/crashlog.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/touch/raw/device/log.h"
#include "sense/touch/raw/device/settings.h"
#include "sense/touch/raw/device/state.h"

bool tulvo_sensor_up;
u8 mode_word_flag;

namespace {
constexpr u32 kNeverSent = ~u32{0};
u32 last_mode = kNeverSent;

bool tulvo_mode_enable(bool on) {
  ControllerRequest request;
  return request.set(0x5C, {3, 0}) && request.set(0x5B, {u8{on}});
}
}  // namespace

u32 tulvo_ctl_request(std::span<u8> message, u32 length) {
  HidHeader header;
  std::memcpy(&header, message.data(), sizeof header);
  const bool is_too_long = header.length > kLargestControlRequest;
  if (tulvo_sensor_up && !is_too_long) return zembla_ctl_xfer(message, length);
  ++(tulvo_sensor_up ? _tulvo_log.too_long_requests : _tulvo_log.early_requests);
  header.status = tulvo_sensor_up ? IoStatus::bad_argument : IoStatus::no_device;
  header.length = 1;
  std::memcpy(message.data(), &header, sizeof header);
  return sizeof header + 1;
}

bool ControllerRequest::ask(HidMessageType type, u8 report, std::span<const u8> sent) {
  const HidHeader header{.type = type, .length = static_cast<u16>(1 + sent.size())};
  std::memcpy(message_, &header, sizeof header);
  message_[sizeof header] = report;
  std::ranges::copy(sent, message_ + sizeof header + 1);
  tulvo_ctl_request(message_, sizeof header + header.length);
  HidHeader answer;
  std::memcpy(&answer, message_, sizeof answer);
  status = answer.status;
  data = std::span(message_).subspan(sizeof answer + 1, answer.length ? answer.length - 1u : 0);
  return status == IoStatus::ok;
}

bool ControllerRequest::set(u8 report, std::initializer_list<u8> data) {
  return ask(kHidSet, report, {data.begin(), data.size()});
}
bool ControllerRequest::set(u8 report, u32 value) {
  u8 bytes[sizeof value];
  std::memcpy(bytes, &value, sizeof value);
  return ask(kHidSet, report, bytes);
}
bool ControllerRequest::get(u8 report) { return ask(kHidGet, report, {}); }

// Bit 5 has the report's mask's fourth one; the rest follows from what the host expects on the glass.
void tulvo_mode_update() {
  const u32 hold = touch_settings.mode.hold & 3u, flag = mode_word_flag != 0;
  const u32 mode = (touch_mode_of(touch_settings.mode) == TouchMode::contacts) | hold << 1 | flag << 3 |
                   flag << 4 | (touch_settings.changes >> 4 & 1u) << 5;
  if (mode == last_mode) return;
  constexpr u32 kHold = 6;
  if ((mode ^ last_mode) & kHold) touch_state.images.learn_anew();
  if (ControllerRequest().set(0x5A, mode))
    last_mode = mode;
  else
    tulvo_reset_request();
}

bool tulvo_mode_write(bool is_capturing, u32 more) {
  return tulvo_mode_enable(false) && ControllerRequest().set(0x5A, last_mode | more) &&
         (!is_capturing || tulvo_mode_enable(true));
}

void tulvo_reset_request() {
  constexpr u8 kRequest[20] = {0xA0, 1, 0xA7};
  ++_tulvo_log.reset_requests;
  ++touch_state.images.statistics.resets;
  if (comm_iface_send(kComm, kRequest, sizeof kRequest, kSendNotice)) {
    ++_tulvo_log.failed_reset_requests;
    KSQ_abort("[tulvo]: reset request xfer failure");
  }
  tulvo_sensor_up = false;
  constexpr u8 kNothing[4] = {};
  comm_iface_send(kComm, kNothing, sizeof kNothing, kSendPlain);
}
