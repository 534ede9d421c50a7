#include "sense/optical/host/use_statistics.h"

#include <algorithm>
#include <array>
#include <utility>

#include "sense/optical/algorithm_id.h"
#include "sense/optical/gain_control/model.h"
#include "sense/optical/modes.h"
#include "sense/optical/switching/algorithm_switch.h"

OpticalUse optical_uses[kOpticalUses];
u32 optical_light_use[8][8][5];
OpticalStatus optical_status;

namespace {
constexpr u8 kNothing = 0, kSkinContact = 16;

// The kinds of use that the statistics distinguish. `use` is taken from the first row whose `rate` is the current one,
// whose `mode` is enabled and whose `algorithm` is running.
constexpr struct {
  u32 rate;
  u8 mode, algorithm, use;
} kHeartRateUses[] = {
    {256, 1, kDrossel, 2},         {256, 1, kTachogram, 4},       {256, 1, kBandPass, 6},
    {256, 5, kFastGainControl, 8}, {256, 6, kTachogram, 9},       {256, 7, kBandPass, 11},
    {256, 15, kDrossel, 13},       {64, 1, kDrossel, 3},          {64, 1, kTachogram, 5},
    {64, 1, kBandPass, 7},         {64, 6, kTachogram, 10},       {64, 7, kBandPass, 12},
    {64, 15, kDrossel, 14},        {64, 8, kSlowGainControl, 15}, {8, 1, kVarianceArbiter, 1}};

u8 heart_rate_use(u32 running, u32 enabled, u32 rate) {
  const auto found = std::ranges::find_if(kHeartRateUses, [&](const auto& row) {
    return row.rate == rate && enabled >> row.mode & 1 && running >> row.algorithm & 1;
  });
  return found == std::end(kHeartRateUses) ? kNothing : found->use;
}

// Counts a frame for a kind of use. While an algorithm replaces another one, frames count for the previous use.
void count(u8& last, u8 use) {
  const bool is_switching = optical_mode_switch_waits() || optical_switch.waits;
  if (use == kNothing && is_switching) use = last;
  if (use >= kOpticalUses) return;
  OpticalUse& counted = optical_uses[use];
  if (std::exchange(last, use) != use) ++counted.entries;
  ++counted.frames;
}

u32& counter_for(const OpticalSample& sample) {
  constexpr std::array<u16, 4> kModulated = {28, 57, 114, 171}, kPlain = {28, 42, 57, 85};
  const auto& limits = sample.mark == 1 ? kModulated : kPlain;
  const auto bin = std::ranges::upper_bound(limits, u16{sample.current}) - limits.begin();
  return optical_light_use[sample.mark][agc_gain_code(sample.gain)][bin];
}

// Most frames use the same settings as the previous ones, so the counter of each sample is cached.
void note_light(std::span<const OpticalSample> samples) {
  static struct Known {
    u32 settings;
    u32* counter;
  } known[36];
  Known* at = known;
  for (const OpticalSample& sample : samples.first(std::min(samples.size(), std::size(known)))) {
    Known& last = *at++;
    if (sample.flags != kSampleValid || sample.mark > 7) continue;
    const u32 settings = u32{sample.current} << 16 | u32{sample.mark} << 8 | sample.gain;
    if (!last.counter || last.settings != settings) last = {settings, &counter_for(sample)};
    ++*last.counter;
  }
}
}  // namespace

void optical_uses_clear() {
  for (u32 i = 0; i < kOpticalUses; ++i)
    optical_uses[i] = {.number = static_cast<u8>(i), .entries = 0, .frames = 0};
}
void optical_stats_reset() {
  for (auto& sort : optical_light_use)
    for (auto& gain : sort) std::ranges::fill(gain, 0u);
}

void optical_record_use(u32 running, u32 enabled, const OpticalRates& rates,
                        std::span<const OpticalSample> samples) {
  constexpr u8 kNone = 0xFF;
  static u8 last_heart_rate = kNone, last_skin = kNone;
  constexpr u32 kHeartRateRests = 1 << 0, kSkinRests = 1 << 9;
  if (samples.empty()) return;
  if (samples[0].status & kFrameBeginsHeartRate) last_heart_rate = kNone;
  if (samples[0].status & kFrameBeginsFerrane) last_skin = kNone;
  static struct Manner {
    u32 running, enabled, rate;
    u8 use;
  } known;
  if (known.running != running || known.enabled != enabled || known.rate != rates.heart_rate)
    known = {running, enabled, rates.heart_rate, heart_rate_use(running, enabled, rates.heart_rate)};
  if (!(enabled & kHeartRateRests)) count(last_heart_rate, known.use);
  const bool is_skin_measured = rates.skin == 8 && enabled & running & 1 << 10;
  if (!(enabled & kSkinRests) && rates.skin) count(last_skin, is_skin_measured ? kSkinContact : kNothing);
  note_light(samples);
}
