// What the host asks the heart-rate device. Each generation has some rows of its own in front of those of both.
#pragma once
#include "sense/platform/interfaces/hid_requests.h"

extern const HidRequests kHeartRateRequests;        // the generation's
extern const HidRequests kSharedHeartRateRequests;  // behind them

IoStatus heart_rate_set_mode(const u8& key);

struct HeartRateBoard {
  u32 device_name, board_revision;
};
extern HeartRateBoard heart_rate_board;  // the generation's, until the host knows better

// A SET that only says that it is meant.
template <auto action>
IoStatus act_if_confirmed(const u8& confirmation) {
  if (confirmation != kClear) return IoStatus::error;
  action();
  return IoStatus::ok;
}
template <auto action>
constexpr HidWriter confirms() {
  return writes<act_if_confirmed<action>>();
}
