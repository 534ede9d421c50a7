#include "sense/optical/features/features.h"

#include <algorithm>
#include <utility>

#include "sense/accelerometer/motion.h"
#include "sense/optical/algorithm_id.h"
#include "sense/optical/features/channel_feature.h"
#include "sense/optical/motion_track.h"
#include "sense/optical/reports.h"
#include "sense/optical/settings.h"

u8 optical_features_must_restart;

namespace {
const FeatureProfile* profile = kFeatureProfiles;
u32 selected;
u32 measured_modes;  // kFrameStarts... flags of the running modes
ChannelFeatureExtractor channels[8];
u8 channel_of[kUnusedFeatureCode];  // the channel for each sample code, counted from 1; 0: none

// Bit n of `context.enabled` stands for mode n, and bit n of `context.running` for algorithm n.
u32 feature_profile_number(const FrameContext& context) {
  constexpr u32 kVandrelModes = 1 << kVandrelKey | 1 << kVandrelEpisodesKey;
  if (context.enabled & kVandrelModes) return 1;
  if (context.enabled >> kContinuousKey & 1 && has_algorithm(context.running, kTachogram)) return 2;
  return context.enabled >> kBandPassKey & 1 && has_algorithm(context.running, kBandPass) ? 4 : 3;
}

void report(const FeatureInput& input, ChannelFeatures record) {
  static u16 sequence;
  constexpr s32 kUnknown = 0x7FFF'FFFF;
  record.time = input.time;
  record.enabled = input.context.enabled;
  record.running = input.context.running;
  if (has_latest_motion(input.context)) record.motion = std::ranges::max(accel_latest_motion().axes);
  record.temperature = input.temperature ? input.temperature : kUnknown;
  const struct [[gnu::packed]] {
    u8 id = 0x47;
    u16 sequence;
    u8 tag;
    ChannelFeatures record;
  } report{.sequence = sequence++, .tag = optical_settings.report_tag, .record = record};
  static_assert(sizeof report == 54);
  optical_report_send(&report, sizeof report);
}
}  // namespace

void quolla_profile_select(u32 number) {
  if (number && number <= std::size(kFeatureProfiles)) profile = &kFeatureProfiles[number - 1];
  selected = number;
  std::ranges::fill(channels, ChannelFeatureExtractor());
  std::ranges::fill(channel_of, u8{0});
  for (u8 channel = 0; channel < std::size(channels); ++channel)
    if (profile->codes[channel] != kUnusedFeatureCode)
      channel_of[profile->codes[channel]] = static_cast<u8>(channel + 1);
}

void optical_features_step(const FeatureInput& input) {
  const u16 status = input.samples[0].status;
  // Modes are noted even while another mode's profile is selected. For example, the heart-rate mode may begin while
  // slow measurements run, but its profile is only selected when they end.
  measured_modes = running_modes_after_frame(measured_modes, status);
  const u32 wanted = feature_profile_number(input.context);
  if (wanted != selected || std::exchange(optical_features_must_restart, u8{0}))
    quolla_profile_select(wanted);
  if (status & profile->begins)
    quolla_profile_select(wanted);  // discards the samples of the previous measurement
  if (!(measured_modes & profile->begins)) return;
  std::optional<Acceleration> acceleration;
  if (input.motion.status == kMotionValid && !has_latest_motion(input.context))
    acceleration = acceleration_of(input.motion);
  for (u32 i = 0; i < input.codes.size(); ++i) {
    const u32 channel = input.codes[i] < std::size(channel_of) ? channel_of[input.codes[i]] : 0;
    if (!channel) continue;
    if (const auto record = channels[channel - 1].add(input.samples[i], acceleration)) report(input, *record);
  }
}
