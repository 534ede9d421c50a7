#include "sense/variants/second_generation/optical/gain_records.h"

#include <algorithm>
#include <cstring>

#include "sense/heart_rate/device/reports.h"
#include "sense/heart_rate/device/statistics.h"
#include "sense/optical/gain_control/gain_control.h"
#include "sense/platform/timebase.h"

namespace {
#pragma pack(push, 1)
struct GainMonitorRecord {
  u8 watch[sizeof(GainMonitor)];
  float power, light;
  u8 differs;
  struct {
    u8 measurement, current, wanted_current, gains[2], wanted_gains[2];
  } channels[28];
};
static_assert(sizeof(GainMonitorRecord) == 235);
#pragma pack(pop)
}  // namespace

void record_gain_comparison(const GainMonitor& monitor, const GainComparison& comparison) {
  if (!heart_rate_diagnostics[kGainMonitorRecords]) return;
  GainMonitorRecord record{.watch = {},
                           .power = comparison.power,
                           .light = comparison.light,
                           .differs = comparison.differs,
                           .channels = {}};
  std::memcpy(record.watch, &monitor, sizeof monitor);
  u32 count = 0;
  for (const AgcChannel& channel : agc_channels())
    if (channel.uses && count < std::size(record.channels))
      record.channels[count++] = {channel.measurement,
                                  channel.current,
                                  channel.found.current,
                                  {channel.gains[0], channel.gains[1]},
                                  {channel.found.gains[0], channel.found.gains[1]}};
  telurix_bulk_send(kGainMonitorRecord, current_sensing_time(), record);
}
