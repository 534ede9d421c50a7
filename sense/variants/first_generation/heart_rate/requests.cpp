// The host's requests that only the first generation's heart-rate device answers, or that it answers differently from
// the second generation's.
#include "sense/heart_rate/device/requests.h"

#include "sense/optical/front_end.h"
#include "sense/variants/first_generation/heart_rate/continuous.h"
#include "sense/variants/first_generation/optical/scan_patterns.h"
#include "sense/variants/first_generation/quolla/requests.h"

HeartRateBoardInfo heart_rate_board{.device_name = 0x1'0000, .board_revision = ~0u};

namespace {
struct ArbiterTimestamps {
  u64 zero, last_frame;
};
ArbiterTimestamps heart_rate_arbiter_timestamps() { return {0, arbiter_last_time}; }

struct ArbiterVarianceTrackerParameters {
  u8 a = 0, b = 4, c = 1;
} tracker_parameters;  // stored for the host; the tracker ignores them
void variance_params_reset() {
  tracker_parameters = {};
  reset_arbiter_variance_tracker();
}
IoStatus set_variance_tracker_parameters(const ArbiterVarianceTrackerParameters& parameters) {
  constexpr u8 kMax = 4;
  const auto [a, b, c] = parameters;
  if (a <= b && a <= kMax) tracker_parameters.a = a;
  if (a <= b && b <= kMax) tracker_parameters.b = b;
  if (c <= kMax) tracker_parameters.c = c;
  return a <= b && b <= kMax && c <= kMax ? IoStatus::ok : IoStatus::error;
}

struct [[gnu::packed]] DeviceIdentity {
  u16 zero = 0;
  u32 device_name, board_revision, five = 5, another_five = 5;
};
DeviceIdentity identity() {
  return {.device_name = heart_rate_board.device_name, .board_revision = heart_rate_board.board_revision};
}

u64 ignored_scan_pattern;
IoStatus set_ignored_scan_pattern(const u64& requests) {
  if (front_end_state() != FrontEndState::idle || !has_scan_pattern(requests)) return IoStatus::error;
  ignored_scan_pattern = requests;
  return IoStatus::ok;
}
u8 unused_counters[10];
void clear_unused_counters() {}
constexpr u8 kAlwaysOne = 1;

constexpr HidRequest kRequestTable[] = {
    {0x0B, reads(ignored_scan_pattern), writes<set_ignored_scan_pattern>()},
    {0x69, reads(unused_counters), runs_action_if_confirmed<clear_unused_counters>()},
    {0x6A, reads<heart_rate_arbiter_timestamps>(), runs_action_if_confirmed<variance_params_reset>()},
    {0x6B, reads(tracker_parameters), writes<set_variance_tracker_parameters>()},
    {0x7A, reads(kAlwaysOne)},
    {0xF0, reads<identity>()},
};
}  // namespace

constinit const HidRequests kHeartRateRequests{kRequestTable, &kQuollaRequests};
