// Requests of the host to the heart-rate device. Each generation has its own requests, followed by the common ones.
#pragma once
#include "sense/platform/interfaces/hid_requests.h"

// The generation's own requests. All others are looked up in kSharedHeartRateRequests.
extern const HidRequests kHeartRateRequests;
extern const HidRequests kSharedHeartRateRequests;  // requests of both generations

IoStatus heart_rate_set_mode(const u8& key);

struct HeartRateBoardInfo {
  u32 device_name, board_revision;
};
extern HeartRateBoardInfo heart_rate_board;  // defined by the generation; the host may replace it

// Handles a SET request whose only data is the confirmation byte.
template <auto action>
IoStatus run_action_if_confirmed(const u8& confirmation) {
  if (confirmation != kClearConfirmationValue) return IoStatus::error;
  action();
  return IoStatus::ok;
}
template <auto action>
constexpr HidWriter runs_action_if_confirmed() {
  return writes<run_action_if_confirmed<action>>();
}
