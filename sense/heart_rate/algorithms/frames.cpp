#include "sense/heart_rate/algorithms/frames.h"

#include <algorithm>

#include "sense/heart_rate/results/sample_bins.h"

std::optional<u32> AlgorithmRun::check_frame(const AlgorithmInput& input, bool is_recorded) {
  enum Reason : u8 { kNoOpticalSamples, kNotRunning, kNoDataYet };
  const auto skip = [&](Reason reason, ProcessResult result) {
    if (is_recorded) telurix_bulk_send(kSkippedFrameRecord, input.head.time, reason);
    return result;
  };
  if (input.head.kind != kSampleSection) return skip(kNoOpticalSamples, kNotProcessed);
  if (state_ == kStopped || state_ == kEnded) return skip(kNotRunning, kNotProcessed);

  FrameContext& context = input.context;
  context.outcome &=
      static_cast<u16>(~(kOutcomeSpotMeasurement | kOutcomeWaiting | kOutcomeContinuousMeasurement));
  if (state_ == kRunning && input.status() & kFrameEndsHeartRateMode) {
    state_ = kEnded;
    if (uses_last_frame_) return {};
    return kProcessed;
  }
  context.outcome |= outcome_;
  if (state_ == kStarted && !(input.status() & kFrameStartsHeartRateMode))
    return skip(kNoDataYet, kProcessed);
  state_ = kRunning;
  return {};
}

ChannelLightLevels read_channel_light_levels(const AlgorithmInput& input, const ChannelSampleCodes& codes) {
  const SampleValues first = optical_slot_timing(input, codes.first);
  ChannelLightLevels light{first.dark, first.lit, first.flags, first.current};
  if (codes.second == kNoSampleCode) return light;
  const SampleValues second = optical_slot_timing(input, codes.second);
  light.dark += second.dark;
  light.lit += second.lit;
  light.flags |= second.flags;
  return light;
}

void send_invalid_sample_counts(u64 time, const std::array<u16, 4>& clipped, u32 missing, u32 flags) {
  const struct [[gnu::packed]] {
    std::array<u16, 4> clipped;
    u16 missing;
    u8 flags_too_many, misses_too_many;
  } record{clipped, static_cast<u16>(missing), (flags & kTooManyInvalidSamples) != 0,
           (flags & kTooManyMissingSamples) != 0};
  static_assert(sizeof record == 12);
  telurix_bulk_send(kInvalidSampleCountsRecord, time, record);
}
