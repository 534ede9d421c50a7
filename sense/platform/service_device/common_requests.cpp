// Requests that every device answers.
#include <algorithm>
#include <string_view>

#include "kernel/core/context.h"
#include "kernel/image/version.h"
#include "kernel/power/power.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/interfaces/probes.h"
#include "sense/platform/service_device/peer_text.h"
#include "sense/platform/timebase.h"
#include "sense/platform/votes.h"

char peer_text_info[829];

namespace {
IoStatus write_text(Writer& answer, std::string_view text) {
  constexpr u16 kReserved = 0;
  constexpr std::size_t kMaxSize = sizeof peer_text_info - 1;
  answer.write(kReserved);
  answer.write_as_much_as_fits(text.data(), std::min(text.size(), kMaxSize));
  answer.write('\0');
  return IoStatus::ok;
}
IoStatus write_firmware_version(Writer& answer) { return write_text(answer, KSQ_client_version_string); }
IoStatus write_coprocessor_version_text(Writer& answer) { return write_text(answer, peer_text_info); }

template <u32 size>
std::array<u8, size> zeros() {
  return {};
}

struct [[gnu::packed]] Timebase {
  u64 ticks;
  u32 frequency;
};
Timebase timebase() { return {_ksq_timebase_now(), kTicksPerSecond}; }

struct [[gnu::packed]] PowerStatistics {
  u8 percent_awake;
  u32 wakes, sleeps;
};
PowerStatistics power_statistics() {
  return {static_cast<u8>(std::min(KSQ_power_get_duty_cycle(), 100u)), _ksq_power_wake_count(),
          _ksq_power_sleep_count()};
}

u8 has_host_power_hold() { return has_power_hold(kHostHold); }
IoStatus set_host_power_hold(const u8& on) {
  return power_hold_vote(kHostHold, on) ? IoStatus::error : IoStatus::ok;
}

constexpr HidRequest kCommonRequestTable[] = {
    {0xD0, without_request_data(reads<write_firmware_version>())},
    {0xD1, without_request_data(reads<zeros<5>>())},
    {0xD2, without_request_data(reads<zeros<12>>())},
    {0xD5, without_request_data(reads<has_host_power_hold>()), writes<set_host_power_hold>()},
    {0xD6, without_request_data(reads<timebase>())},
    {0xD7, without_request_data(reads<power_statistics>())},
    {0xD8, {}, writes<enable_performance_probe>()},
    {0xD9, without_request_data(reads<write_coprocessor_version_text>())},
};
template <u8 id>
void answer(hid_msg* message) {
  answer_hid_request(*std::ranges::find(kCommonRequestTable, id, &HidRequest::id), message);
}
}  // namespace

constinit const HidRequests kCommonRequests{kCommonRequestTable};

IoStatus enable_performance_probe(const PerformanceProbeSetting& setting) {
  return perf_probe_enable(setting.probe, setting.on) ? IoStatus::ok : IoStatus::error;
}

void hid_report_fw_version(hid_msg* message) { answer<0xD0>(message); }
void hid_report_zero5(hid_msg* message) { answer<0xD1>(message); }
void hid_report_zero12(hid_msg* message) { answer<0xD2>(message); }
void hid_report_power_hold(hid_msg* message) { answer<0xD5>(message); }
void hid_report_timebase(hid_msg* message) { answer<0xD6>(message); }
void hid_report_power_stats(hid_msg* message) { answer<0xD7>(message); }
void hid_report_probe_enable(hid_msg* message) { answer_hid_request(kProbeRequestWithLongAnswer, message); }
void hid_report_text_info(hid_msg* message) { answer<0xD9>(message); }

void hid_report_blob(hid_msg* message, const hid_blob* blob) {
  const HidHeader request = message->header;
  const auto finish = [&](IoStatus status, u32 data = 0) {
    finish_answer(bytes_of(message), request, status, 1 + data);
  };
  const bool is_get = request.type == kHidGet;
  if (is_get ? request.length != 1 : request.length != 2 || message->data[0] != kClearConfirmationValue) {
    finish(IoStatus::bad_argument);
    return;
  }
  if (!blob || (!is_get && !blob->action)) {
    finish(IoStatus::error);
    return;
  }
  if (!is_get) {
    blob->action(message, blob);
    finish(IoStatus::ok);
    return;
  }
  const u32 size = std::min<u32>(blob->length, sizeof message->data);
  std::memcpy(message->data, blob->bytes, size);
  finish(IoStatus::ok, size);
}

void clear_hid_blob(hid_msg*, const hid_blob* blob) { std::memset(blob->bytes, 0, blob->length); }
