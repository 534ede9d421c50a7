/*
 * Decides from error counts whether a link must be restarted, and rates its quality afterwards. A
 * measurement starts in the state `waiting`, which is set from outside. The first timer call then
 * resets the counters and schedules the second, which checks the rates and ends in `monitoring` or
 * `recovery`. Updates feed two sets of counts: one since the last reset, for this check, and one
 * for the current quality window.
 */
#include "display/av/hdmi/error_monitor.h"

#include <algorithm>

#include "common/durations.h"
#include "common/saturating.h"
#include "display/av/base/dictionary.h"
#include "display/av/base/tunables.h"

// The arguments are evaluated only if the level is enabled.
#define MONITOR_LOG(level, function, ...) \
  (log_.is_enabled(level) ? __PYXAVLogMessage(nullptr, function, nullptr, 0, __VA_ARGS__) : void())

namespace {
// The result is rounded down: 28 errors in 2.75 s are 10 per second, and 31 are 11. If no time has
// passed, the rate is 0.
u64 events_per_second(u32 count, u64 elapsed) { return elapsed ? count * kSecond / elapsed : 0; }
}  // namespace

const char* HDMIErrorMonitor::state_name() const {
  // Must have the same order as `State`, whose values are the indices.
  constexpr const char* kNames[] = {"Off", "Armed", "Waiting", "Measuring", "Monitoring", "Recovery"};
  const u32 number = static_cast<u32>(state_);
  return number < std::size(kNames) ? kNames[number] : "Unknown";
}

void HDMIErrorMonitor::hdmiLinkStatusErrorMonitorOccurred(u64 now) {
  constexpr const char* kHere = "hdmiLinkStatusErrorMonitorOccurred";
  const AVTunables& tunables = av_tunables();
  if (state_ == State::waiting) {
    const IoStatus status = hdmiCharacterErrorDetectionReset(now);
    if (status != IoStatus::ok) {
      MONITOR_LOG(kAvError, kHere, "hdmiCharacterErrorDetectionReset() ret=0x%08x", static_cast<u32>(status));
      // The state stays `waiting` and no check is scheduled, so a further call would try the reset
      // again.
      return;
    }
    state_ = State::measuring;
    owner_.schedule_error_check(tunables.error_period_ms * kMillisecond);
  } else if (state_ == State::measuring) {
    // Set before the check, because the check may change the state to `recovery`, which must not
    // be overwritten.
    state_ = State::monitoring;
    check_error_rates(now);
    // The window opens after a delay, so errors reported before then don't lower the first quality
    // value.
    startLinkQualityWindow(now + tunables.link_quality_delay_ms * kMillisecond);
  } else {
    MONITOR_LOG(kAvError, kHere, "unexpected state: %d", static_cast<int>(state_));
  }
}

// Checks the error rates after a measurement. Errors that ended long ago were caused by the start of the link and are
// ignored.
void HDMIErrorMonitor::check_error_rates(u64 now) {
  constexpr const char* kHere = "hdmiLinkStatusErrorMonitorOccurred";
  if (!last_error_) {
    MONITOR_LOG(kAvInfo, kHere, "no CED errors occurred since last reset");
    return;
  }
  const u64 age = (now - last_error_) / kMillisecond;
  MONITOR_LOG(kAvInfo, kHere, "last CED error(s) occurred %u ms ago", static_cast<u32>(age));
  if (age >= av_tunables().min_stable_ms) return;
  for (u32 channel = 0; channel < kChannelCount; ++channel) {
    const u64 rate = events_per_second(counts_[channel], now - reset_);
    MONITOR_LOG(kAvInfo, kHere, "channel %u error rate = %llu errors/sec", channel,
                static_cast<unsigned long long>(rate));
    // A rate equal to the limit is still accepted.
    if (rate > av_tunables().max_errors) hdmiCharacterErrorRateThresholdExceeded(channel, rate);
  }
}

void HDMIErrorMonitor::hdmiCharacterErrorRateThresholdExceeded(u32 channel, u64 rate) {
  MONITOR_LOG(kAvError, "hdmiCharacterErrorRateThresholdExceeded",
              "max error rate exceeded on channel %u: %llu errors/sec", channel,
              static_cast<unsigned long long>(rate));
  // Several channels can exceed the limit in one check, but the link is restarted only once.
  if (state_ == State::recovery) return;
  state_ = State::recovery;
  owner_.recover_from_errors();
}

IoStatus HDMIErrorMonitor::hdmiCharacterErrorDetectionReset(u64 now) {
  // If the display can't reset its counters, the counts here also stay as they are.
  if (!owner_.handleHDMICharacterErrorDetectionReset()) return IoStatus::unsupported;
  counts_ = {};
  last_error_ = 0;
  reset_ = now;
  return IoStatus::ok;
}

void HDMIErrorMonitor::hdmiCharacterErrorDetectionUpdate(const Counts& more, u64 now) {
  // An update without errors must not change `last_error_`, or the errors would seem recent.
  if (more == Counts{}) return;
  MONITOR_LOG(kAvInfo, "hdmiCharacterErrorDetectionUpdate", "CED error count update: [%u][%u][%u]", more[0],
              more[1], more[2]);
  const bool is_in_window = window_start_ && now >= window_start_;
  for (u32 channel = 0; channel < kChannelCount; ++channel) {
    // Saturates, so a huge count can't wrap around and look like a small one.
    if (is_in_window) window_counts_[channel] = saturating_add(window_counts_[channel], more[channel]);
    counts_[channel] = saturating_add(counts_[channel], more[channel]);
  }
  last_error_ = now;
}

void HDMIErrorMonitor::startLinkQualityWindow(u64 start) {
  window_counts_ = {};
  window_start_ = start;
}

// The worst channel decides. With a window of one second, 5 errors on a channel give 75 and 11
// give 50. Each successful call starts a new window.
s32 HDMIErrorMonitor::getLinkQuality(u64 now) {
  constexpr u64 kMany = 10;  // errors per second above which the quality is bad
  constexpr s32 kBad = 50, kFair = 75, kGood = 100;
  if (!window_start_ || window_start_ > now) return kNoWindow;
  s32 quality = kGood;
  for (u32 channel = 0; channel < kChannelCount; ++channel) {
    const u64 rate = events_per_second(window_counts_[channel], now - window_start_);
    MONITOR_LOG(kAvInfo, "getLinkQualityGated", "channel %u error rate = %llu errors/sec\n", channel,
                static_cast<unsigned long long>(rate));
    // Tests the count, not the rate: a single error in 5 s has a rate of 0 but still lowers the
    // quality to 75.
    if (window_counts_[channel]) quality = std::min(quality, rate > kMany ? kBad : kFair);
  }
  MONITOR_LOG(kAvNotice, "getLinkQualityGated", "errors [%u][%u][%u], quality %d", window_counts_[0],
              window_counts_[1], window_counts_[2], quality);
  startLinkQualityWindow(now);
  return quality;
}

// `getLinkQuality` clears these counts, so they cover only the window that is now running.
Ref<ZLKDictionary> HDMIErrorMonitor::copyLinkQuality() const {
  auto quality = ZLKDictionary::create();
  const auto counts = ZLKArray::create();
  for (const u32 count : window_counts_) PYXAV::appendNumber(counts.get(), count);
  quality->setObject("HDMICharacterErrorCounts", counts);
  return quality;
}

HDMIErrorMonitor::Counts HDMIErrorInjector::next() {
  constexpr u32 kMax = 100;
  HDMIErrorMonitor::Counts counts{};
  for (u32& count : counts) count = next_random() % kMax;
  return counts;
}
u32 HDMIErrorInjector::next_random() {
  // The result uses bits 16 to 30, which don't depend on higher bits, so the 64-bit state gives
  // the same numbers as a 32-bit one. From the state 1, the first number is 16838.
  state_ = state_ * 1'103'515'245 + 12'345;
  return state_ >> 16 & 0x7FFF;
}
