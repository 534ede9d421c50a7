#include "sense/kelsund/requests.h"

#include "sense/kelsund/settings.h"
#include "sense/platform/interfaces/common_reports.h"

namespace {
#pragma pack(push, 1)
struct DeviceIdentity {
  u16 zero;
  KelsundBoardInfo board;
};
struct FixedValuesAnswer {
  u8 two = 2;
  u32 values[2] = {0x40'0000, 0x40'0001};
};
struct ClockStatisticsAnswer {
  u8 count = 2;
  KelsundClockStatistics groups[2];
};
#pragma pack(pop)
static_assert(sizeof(DeviceIdentity) == 14);
DeviceIdentity identity() { return {0, kelsund_board}; }
FixedValuesAnswer fixed_values_answer() { return {}; }
ClockStatisticsAnswer clock_statistics() {
  return {.groups = {kelsund_clock_statistics[0], kelsund_clock_statistics[1]}};
}

constexpr HidRequest kRequestTable[] = {
    {0x05, reads<fixed_values_answer>()},
    {0x06, reads<clock_statistics>(), clears_if_confirmed<kelsund_clear_clock_statistics>()},
    {0x20, reads(kelsund_settings.report_tag), writes(kelsund_settings.report_tag)},
    {0x21, reads(kelsund_settings.sends_reports),
     writes(kelsund_settings.sends_reports, 1, IoStatus::bad_argument)},
    {0x24, {}, writes(kelsund_settings.marks)},
    {0x3B, reads(kelsund_settings.raw_tag), writes(kelsund_settings.raw_tag)},
    {0x3C, reads(kelsund_settings.sends_raw_frames),
     writes(kelsund_settings.sends_raw_frames, 1, IoStatus::bad_argument)},
    {0xF0, reads<identity>()},
};
}  // namespace

constinit const HidRequests kKelsundRequests{kRequestTable, &kCommonRequests};
