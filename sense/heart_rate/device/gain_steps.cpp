#include "sense/heart_rate/device/gain_steps.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "sense/heart_rate/device/reports.h"
#include "sense/heart_rate/device/statistics.h"
#include "sense/optical/gain_control/gain_control.h"

namespace {
#pragma pack(push, 1)
struct GainStepRecord {
  u8 measurement, state;
  u32 ticks;  // ticks since the measurement's search began
  u16 frames;
  u8 current, rate_class, gains[AgcChannel::kPhotodiodeCount];
  AgcChannel::Averages averages[AgcChannel::kPhotodiodeCount];
  u8 zeros[17];
};
static_assert(sizeof(GainStepRecord) == 63);
#pragma pack(pop)
}  // namespace

void record_gain_steps(std::span<const u16> codes, u64 time) {
  if (!heart_rate_diagnostics[kGainStepRecords] || !agc_unsettled_measurement_mask()) return;
  u32 last = kAgcMeasurementCount;
  for (const u16 code : codes) {
    const u32 measurement = code / 4u;
    if (std::exchange(last, measurement) == measurement) continue;  // another sample of the same measurement
    const AgcChannel& channel = agc_channels()[measurement];
    if (!channel.uses || channel.state == kAgcSettled) continue;
    GainStepRecord record{.measurement = channel.measurement,
                          .state = channel.state,
                          .ticks = channel.settling_ticks,
                          .frames = channel.frames,
                          .current = channel.current,
                          .rate_class = channel.rate_class};
    std::ranges::copy(channel.gains, record.gains);
    std::memcpy(record.averages, channel.averages, sizeof record.averages);
    telurix_bulk_send(kGainStepRecord, time, record);
  }
}
