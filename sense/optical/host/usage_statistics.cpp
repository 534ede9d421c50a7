#include "sense/optical/host/usage_statistics.h"

#include <algorithm>
#include <array>
#include <utility>

#include "sense/optical/algorithm_id.h"
#include "sense/optical/gain_control/model.h"
#include "sense/optical/modes.h"
#include "sense/optical/switching/algorithm_switch.h"

OpticalUsage optical_usage[kOpticalUsageEntryCount];
u32 optical_light_usage[8][8][5];
LatestOpticalFrameState latest_optical_frame_state;

namespace {
constexpr u8 kNoUsage = 0, kSkinContactUsageIndex = 16;

// The kinds of use that the statistics distinguish. `use` is taken from the first row whose `rate` is the current one,
// whose `mode` is enabled and whose `algorithm` is running.
constexpr struct {
  u32 rate;
  u8 mode, algorithm, use;
} kHeartRateUsages[] = {
    {256, kContinuousKey, kDrossel, 2},      {256, kContinuousKey, kTachogram, 4},
    {256, kContinuousKey, kBandPass, 6},     {256, kFastGainControlKey, kFastGainControl, 8},
    {256, kTachogramKey, kTachogram, 9},     {256, kBandPassKey, kBandPass, 11},
    {256, kDrosselKey, kDrossel, 13},        {64, kContinuousKey, kDrossel, 3},
    {64, kContinuousKey, kTachogram, 5},     {64, kContinuousKey, kBandPass, 7},
    {64, kTachogramKey, kTachogram, 10},     {64, kBandPassKey, kBandPass, 12},
    {64, kDrosselKey, kDrossel, 14},         {64, kSlowGainControlKey, kSlowGainControl, 15},
    {8, kContinuousKey, kVarianceArbiter, 1}};

u8 heart_rate_usage_index(u32 running, u32 enabled, u32 rate) {
  const auto found = std::ranges::find_if(kHeartRateUsages, [&](const auto& row) {
    return row.rate == rate && enabled >> row.mode & 1 && running >> row.algorithm & 1;
  });
  return found == std::end(kHeartRateUsages) ? kNoUsage : found->use;
}

// Counts a frame for a kind of use. While an algorithm replaces another one, frames count for the previous use.
void count(u8& last, u8 use) {
  const bool is_switching = optical_is_mode_switch_waiting() || optical_switch.waits;
  if (use == kNoUsage && is_switching) use = last;
  if (use >= kOpticalUsageEntryCount) return;
  OpticalUsage& counted = optical_usage[use];
  if (std::exchange(last, use) != use) ++counted.entries;
  ++counted.frames;
}

u32& light_usage_counter(const OpticalSample& sample) {
  constexpr std::array<u16, 4> kModulated = {28, 57, 114, 171}, kPlain = {28, 42, 57, 85};
  const auto& limits = sample.mark == 1 ? kModulated : kPlain;
  const auto bin = std::ranges::upper_bound(limits, u16{sample.current}) - limits.begin();
  return optical_light_usage[sample.mark][agc_gain_code(sample.gain)][bin];
}

// Most frames use the same settings as the previous ones, so the counter of each sample is cached.
void count_light_usage(std::span<const OpticalSample> samples) {
  static struct CachedCounter {
    u32 settings;
    u32* counter;
  } cached[36];
  CachedCounter* at = cached;
  for (const OpticalSample& sample : samples.first(std::min(samples.size(), std::size(cached)))) {
    CachedCounter& last = *at++;
    if (sample.flags != kSampleValid || sample.mark > 7) continue;
    const u32 settings = u32{sample.current} << 16 | u32{sample.mark} << 8 | sample.gain;
    if (!last.counter || last.settings != settings) last = {settings, &light_usage_counter(sample)};
    ++*last.counter;
  }
}
}  // namespace

void optical_usage_clear() {
  for (u32 i = 0; i < kOpticalUsageEntryCount; ++i)
    optical_usage[i] = {.number = static_cast<u8>(i), .entries = 0, .frames = 0};
}
void optical_stats_reset() {
  for (auto& kind : optical_light_usage)
    for (auto& gain : kind) std::ranges::fill(gain, 0u);
}

void optical_record_usage(u32 running, u32 enabled, const OpticalSampleRates& rates,
                          std::span<const OpticalSample> samples) {
  constexpr u8 kNone = 0xFF;
  static u8 last_heart_rate = kNone, last_skin = kNone;
  constexpr u32 kHeartRateIsIdle = 1 << kHeartRateIdleKey, kSkinIsIdle = 1 << kFerraneIdleKey;
  if (samples.empty()) return;
  if (samples[0].status & kFrameStartsHeartRateMode) last_heart_rate = kNone;
  if (samples[0].status & kFrameStartsFerraneMode) last_skin = kNone;
  static struct CachedUsageIndex {
    u32 running, enabled, rate;
    u8 use;
  } cached;
  if (cached.running != running || cached.enabled != enabled || cached.rate != rates.heart_rate)
    cached = {running, enabled, rates.heart_rate, heart_rate_usage_index(running, enabled, rates.heart_rate)};
  if (!(enabled & kHeartRateIsIdle)) count(last_heart_rate, cached.use);
  const bool is_skin_measured =
      rates.skin == 8 && enabled >> kFerraneKey & 1 && has_algorithm(running, kFerraneDetector);
  if (!(enabled & kSkinIsIdle) && rates.skin)
    count(last_skin, is_skin_measured ? kSkinContactUsageIndex : kNoUsage);
  count_light_usage(samples);
}
