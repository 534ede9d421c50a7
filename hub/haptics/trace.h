// Profiler events of haptic requests. They belong to the same event class as those of the audio service. The comments
// list the values of each event.
#pragma once
#include "hub/framework/profile/profiler.h"
#include "hub/haptics/policy.h"

enum class HapticsEvent : u32 {
  detent_requested = 1,  // client, request, settings, whether they are valid
  asset_requested = 2,  // client, request, whether haptics are available, microseconds since the last request
  command_failed = 3,   // status, command code
  playback_queued = 4,  // request, status, number of waiting requests, whether one is playing
  amplifier_hold_started = 6,    // channel, hold time for which its unused amplifier stays on, in ms
  amplifier_hold_ended = 7,      // channel; its amplifier is needed again before the hold time is over
  amplifier_hold_timed_out = 8,  // channel; the hold time is over, and its amplifier is switched off
  amplifier_requested = 9,       // channel, requested state, event number (HapticsAmp::sequence)
  amplifier_failed = 10,         // channel, requested state, event number, status
  amplifier_answered = 11,       // channel, requested state, event number, status
  next_playback_selected = 12,   // the constant 1, then whether a request is playing
  playback_failed = 13,          // request
  playback_started = 14,         // request
  playback_refused = 15,         // request, status
  playback_ended = 16,           // request, or 0 after `playback_failed`; status
};
constexpr u32 kHapticsProfilerIndex = 11;

inline void trace(HapticsEvent event, u32 first = 0, u32 second = 0, u32 third = 0, u32 fourth = 0) {
  constexpr u32 kClass = 7;
  if (Profiler* const profiler = HMX_profiler_get(kHapticsProfilerIndex))
    HMX_profile_event11(profiler, kClass, static_cast<u32>(event), first, second, third, fourth);
}

inline void trace(const HapticsAmp& amplifier) {
  constexpr u32 kSnapshot = 1;
  const u32 words[] = {static_cast<u32>(amplifier.state), amplifier.pending, amplifier.channel};
  if (Profiler* const profiler = HMX_profiler_get(kHapticsProfilerIndex))
    HMX_profile_short_data11(profiler, kSnapshot, words, sizeof words);
}
inline void trace(const HapticsPlayRequest& request) {
  constexpr u32 kPlay = 2;
  const struct {
    s32 gains[kHapticChannelCount];
    u32 assets[kHapticChannelCount];
    u32 word;
  } play{{request.gains[0], request.gains[1]}, {request.assets[0], request.assets[1]}, request.word};
  if (Profiler* const profiler = HMX_profiler_get(kHapticsProfilerIndex))
    HMX_profile_short_data11(profiler, kPlay, &play, sizeof play);
}
