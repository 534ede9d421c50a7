// The requests that the second generation's heart-rate device answers differently.
#include "sense/heart_rate/device/requests.h"

#include <algorithm>

#include "sense/heart_rate/device/mode.h"
#include "sense/optical/algorithm_id.h"
#include "sense/optical/modes.h"
#include "sense/variants/second_generation/heart_rate/continuous.h"

HeartRateBoardInfo heart_rate_board{0x1'0000, ~0u};

namespace {
// Unlike in the first generation, the host cannot define a measurement of its own.
IoStatus set_mode(const u8& key) {
  return key == kQuollaKey ? IoStatus::not_permitted : heart_rate_set_mode(key);
}

constexpr u64 kZeroAnswer = 0;
IoStatus refuse_data(const u64&) { return IoStatus::error; }

void clear_filter_table_use_counts() { std::ranges::fill(drossel_filter_table_use_counts, u16{0}); }

// Stores each value that is valid, even if another one is not.
IoStatus set_filter_tables(const DrosselFilterTables& tables) {
  constexpr u8 kFilterTableCount = DrosselBeats::kFilterTableCount;
  const auto [lowest, highest, first] = tables;
  const bool is_range = lowest <= highest;
  if (is_range && lowest < kFilterTableCount) drossel_tables.lowest = lowest;
  if (is_range && highest < kFilterTableCount) drossel_tables.highest = highest;
  if (first < kFilterTableCount) drossel_tables.first = first;
  drossel_restart();
  return is_range && highest < kFilterTableCount && first < kFilterTableCount ? IoStatus::ok
                                                                              : IoStatus::error;
}

struct [[gnu::packed]] DeviceIdentity {
  u16 zero;
  u32 device_name, board_revision, five, four;
};
DeviceIdentity identity() { return {0, heart_rate_board.device_name, heart_rate_board.board_revision, 5, 4}; }
constexpr u8 kSingleZeroByteAnswer = 0;

constexpr HidRequest kRequestTable[] = {
    {0x00, reads<heart_rate_mode>(), writes<set_mode>()},
    {0x0B, reads(kZeroAnswer), writes<refuse_data>()},
    {0x69, reads(drossel_filter_table_use_counts), runs_action_if_confirmed<clear_filter_table_use_counts>()},
    {0x6A, reads<drossel_timestamps>(), runs_action_if_confirmed<drossel_hr_reset>()},
    {0x6B, reads(drossel_tables), writes<set_filter_tables>()},
    {0x7A, reads(kSingleZeroByteAnswer)},
    {0xF0, reads<identity>()},
};
}  // namespace

constinit const HidRequests kHeartRateRequests{kRequestTable, &kSharedHeartRateRequests};
