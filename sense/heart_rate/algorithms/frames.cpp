#include "sense/heart_rate/algorithms/frames.h"

#include <algorithm>

std::optional<u32> AlgorithmRun::refuse(const AlgorithmInput& input, bool is_recorded) {
  enum Reason : u8 { kNotOptical, kNotRunning, kNoDataYet };
  const auto skip = [&](Reason reason, ProcessResult result) {
    if (is_recorded) telurix_bulk_send(kSkipRecord, input.head.time, reason);
    return result;
  };
  if (input.head.kind != kSampleSection) return skip(kNotOptical, kNotProcessed);
  if (state_ == kStopped || state_ == kEnded) return skip(kNotRunning, kNotProcessed);

  FrameContext& context = input.context;
  context.outcome &= static_cast<u16>(~(kOutcomeSpot | kOutcomeWaits | kOutcomeRuns));
  if (state_ == kRuns && input.status() & kFrameEndsHeartRate) {
    state_ = kEnded;
    return kProcessed;
  }
  context.outcome |= outcome_;
  if (state_ == kStarted && !(input.status() & kFrameBeginsHeartRate)) return skip(kNoDataYet, kProcessed);
  state_ = kRuns;
  return {};
}

ChannelLight read_light(const AlgorithmInput& input, const ChannelCodes& codes) {
  ChannelLight light;
  for (const u16 code : {codes.first, codes.second}) {
    const auto [lit, dark, flags] = optical_slot_timing(input, code);
    light.dark += dark;
    light.lit += lit;
    light.flags |= flags;
  }
  return light;
}

bool gain_settles(const AlgorithmInput& input, std::initializer_list<u32> measurements) {
  return std::ranges::any_of(measurements,
                             [&](u32 measurement) { return input.context.gain_state >> measurement & 1; });
}

void send_channel_record(const AlgorithmInput& input, std::span<const ChannelCodes> channels,
                         bool is_skipped) {
#pragma pack(push, 1)
  struct Record {
    u32 number;
    u8 sample_count, samples[64];
    u16 status[64], flags[64], currents[64];
    u8 motion_present[9];
    u16 motion_status[9];
    u8 is_skipped;
    u16 rates[64];
    u32 running, enabled;
  };
#pragma pack(pop)
  static_assert(sizeof(Record) == 617);
  Record record{.number = input.head.number,
                .sample_count = static_cast<u8>(input.samples.size()),
                .is_skipped = is_skipped,
                .running = input.context.running,
                .enabled = input.context.enabled};
  u32 count = 0;
  for (const auto& [first, second] : channels)
    for (const u16 code : {first, second}) {
      const OpticalSample* const sample = optical_slot_find(input, code);
      if (!sample) break;
      record.samples[count] = static_cast<u8>(sample - input.samples.data());
      record.status[count] = sample->status;
      record.flags[count] = sample->flags;
      record.currents[count] = sample->current;
      record.rates[count++] = sample->rate;
    }
  for (u32 i = 0; i < std::min<std::size_t>(input.motion.size(), 9); ++i) {
    record.motion_present[i] = input.motion[i].present;
    record.motion_status[i] = input.motion[i].status;
  }
  telurix_bulk_send(kChannelRecord, input.head.time, record);
}
