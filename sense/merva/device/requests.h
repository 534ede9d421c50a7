// Requests of the host to the crown's device. Their tables are linked: a request that is missing in one table is looked
// up in the next one.
#pragma once
#include "common/io_status.h"
#include "sense/merva/settings.h"
#include "sense/platform/interfaces/hid_requests.h"

u32 merva_hid_request_handler(std::span<u8> message, u32 length);
extern const HidRequests kMervaSensorRequests, kMervaStatisticsRequests;

constexpr IoStatus accept_if(bool is_valid, IoStatus refusal = IoStatus::error) {
  return is_valid ? IoStatus::ok : refusal;
}
inline IoStatus refuse_during_direct_access() {
  return accept_if(merva_settings.run_state != kMervaHostControlsChip);
}

// Empty handlers: write_empty_answer() is the GET of requests that only support SET, and ignore_request() is the SET of
// those that only support GET.
inline IoStatus write_empty_answer(Writer&) { return IoStatus::ok; }
inline IoStatus ignore_request(std::span<const u8>) { return IoStatus::ok; }

// Performs the action if the data begins with the confirmation. Ignores further data.
template <auto action>
IoStatus merva_run_action_if_confirmed(std::span<const u8> data) {
  if (data.empty() || data[0] != kClearConfirmationValue) return IoStatus::bad_argument;
  action();
  return IoStatus::ok;
}
template <auto action>
constexpr HidWriter merva_runs_action_if_confirmed() {
  return writes<merva_run_action_if_confirmed<action>>();
}
