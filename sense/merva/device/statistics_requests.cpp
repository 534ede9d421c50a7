// Requests for information about the crown's device: its identity and counters.
#include "sense/merva/device/counters.h"
#include "sense/merva/device/properties.h"
#include "sense/merva/device/requests.h"
#include "sense/merva/sensor/frames.h"
#include "sense/platform/interfaces/hid_device.h"

namespace {
IoStatus read_counters(Writer& answer) {
  constexpr u16 kZero = 0;
  constexpr u32 kLastZero = 0;
  answer.write(kZero);
  answer.write(merva_counters, sizeof *merva_counters * kMervaWatchdogExpiries);
  answer.write(_qira_log);
  answer.write(merva_counters[kMervaWatchdogExpiries]);
  return accept_if(answer.write(kLastZero));
}

struct ReportedFrameRates {
  MervaSensorUse use;
  u8 first, count;  // range of MervaUsageStatistics::kCountedFrameRateIndices
};
constexpr ReportedFrameRates kReportedFrameRates[] = {{kMervaUsedForTurnTracking, 1, 5},
                                                      {kMervaUsedForTurnDetection, 0, 1},
                                                      {kMervaUsedForTurnDetection, 2, 4}};

IoStatus read_crown_usage(Writer& answer) {
  for (const auto [use, first, count] : kReportedFrameRates)
    answer.write(merva_usage_statistics[use].rates + first, sizeof(MervaUsageStatistics::Rate) * count);
  answer.write(u32{merva_detection_counts.starts});
  answer.write(u32{merva_detection_counts.ends});
  return accept_if(answer.write(merva_counters + kMervaSentDetents, 3 * sizeof *merva_counters));
}
void clear_crown_usage() {
  merva_rate_stats_clear();
  merva_detection_counts = {};
  std::fill_n(merva_counters + kMervaSentDetents, 3, SaturatingCounter{});
}

struct [[gnu::packed]] DeviceIdentity {
  u16 zero;
  u32 device_name, board_revision;
  u16 sensor;
};
DeviceIdentity identity() { return {0, merva_board.device_name, merva_board.board_revision, merva_identity}; }

IoStatus read_calibration(Writer& answer) {
  constexpr std::size_t kHeader = 4;
  const HidPropertyStatus& status = merva_property_status;
  for (const u32 word : {status.requested, status.invalid, status.pending})
    answer.write(static_cast<u8>(word));
  return accept_if(answer.write(reinterpret_cast<const u8*>(&merva_calibration) + kHeader,
                                sizeof merva_calibration - kHeader));
}

constexpr u16 kStepsPerTurn = kMervaStepsPerTurn;
constexpr u8 kAlwaysOne = 1;

constexpr HidRequest kStatisticsRequestTable[] = {
    {0x16, reads(merva_usage_statistics), merva_runs_action_if_confirmed<merva_rate_stats_clear>()},
    {0x82, reads(kStepsPerTurn), writes<ignore_request>()},
    {0xA0, reads<read_counters>(), merva_runs_action_if_confirmed<merva_counters_clear>()},
    {0xA1, reads<read_crown_usage>(), merva_runs_action_if_confirmed<clear_crown_usage>()},
    {0xF0, reads<identity>(), writes<ignore_request>()},
    {0xF3, reads<read_calibration>(), writes<ignore_request>()},
    {0xFF, reads(kAlwaysOne), writes<ignore_request>()},
};
}  // namespace

constinit const HidRequests kMervaStatisticsRequests{kStatisticsRequestTable, &kCommonRequests};
