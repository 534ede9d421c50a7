#include "display/power/video_clock.h"

#include <algorithm>
#include <array>

constinit VideoClocks display_video_clocks;

namespace {
constexpr s64 kReferenceFrequency = 24'000'000, kMaxPllFrequency = 1'199'999'999;
constexpr u32 kPostDividerCount = 32, kMaxFractionTerm = 16384;
constexpr s64 kPartsPerMillion = 1'000'000;

constexpr s64 absolute_difference(s64 one, s64 other) { return one > other ? one - other : other - one; }

// Returns a fraction of the reference frequency that approximates `remainder`: the part of the PLL's frequency, in Hz,
// that exceeds a whole multiple of the reference frequency. The search calculates mediants, starting from 0 and 1.
constexpr auto find_fraction(s64 remainder, s64 tolerance) {
  decltype(PllSetting::fraction) lower{0, 1}, upper{1, 1}, best{0, 1};
  for (;;) {
    const decltype(best) next{lower.numerator + upper.numerator, lower.denominator + upper.denominator};
    if (next.numerator >= kMaxFractionTerm || next.denominator >= kMaxFractionTerm) return best;
    best = next;
    const s64 candidate = kReferenceFrequency / next.denominator * next.numerator;
    if (absolute_difference(remainder, candidate) <= tolerance) return best;
    (candidate > remainder ? upper : lower) = next;
  }
}

constexpr bool find_dividers(u32 frequency, PllSetting& pll) {
  for (const u8 pre_factor : {1, 4})
    for (u32 post = 0; post < kPostDividerCount; ++post) {
      const s64 multiplier = s64{pre_factor} * frequency * (post + 1) / kReferenceFrequency;
      if (multiplier * kReferenceFrequency <= kMaxPllFrequency) continue;
      pll.pre_factor = pre_factor;
      pll.post_divider = static_cast<u8>(post);
      pll.multiplier = static_cast<u16>(multiplier);
      return true;
    }
  return false;
}

constexpr PllSetting search_pll_setting(u32 frequency) {
  PllSetting pll{.reference_divider = 1, .constants = {3, 37}, .fraction = {0, 1}};
  if (!frequency || !find_dividers(frequency, pll)) return {};
  const s64 factor = s64{pll.pre_factor} * (pll.post_divider + 1),
            base = pll.multiplier * kReferenceFrequency;
  const s64 remainder = factor * frequency - base, tolerance = frequency / 10'000'000;
  if (remainder > tolerance) pll.fraction = find_fraction(remainder, tolerance);
  const s64 oscillator = base + kReferenceFrequency * pll.fraction.numerator / pll.fraction.denominator;
  const s64 achieved = oscillator / (pll.post_divider + 1) / pll.pre_factor;
  if (absolute_difference(achieved, frequency) * kPartsPerMillion / frequency >= 2) return {};
  pll.frequency = static_cast<u32>(achieved);
  return pll;
}

// PLL settings that are calculated at compile time, for 358 frequencies. They are spread evenly over the range that
// displays usually use, in multiples of 5 kHz.
constexpr u32 kMinPresetFrequency = 11'875'000, kMaxPresetFrequency = 718'655'000,
              kPresetFrequencyStep = 5000;
consteval std::array<PllSetting, 359> make_presets() {
  std::array<PllSetting, 359> presets{};  // the last element marks the end of the table
  constexpr u32 kLast = presets.size() - 2;
  for (u32 i = 0; i <= kLast; ++i) {
    const u64 above = u64{kMaxPresetFrequency - kMinPresetFrequency} * i / kLast;
    const u32 frequency =
        kMinPresetFrequency + static_cast<u32>(above / kPresetFrequencyStep * kPresetFrequencyStep);
    presets[i] = search_pll_setting(frequency);
    presets[i].frequency = frequency;  // the nominal frequency, by which the preset is found
  }
  return presets;
}
constexpr std::array kPllPresets = make_presets();
}  // namespace

const std::span<const PllSetting> pll_presets = kPllPresets;

PllSetting find_pll_setting(u32 frequency) { return search_pll_setting(frequency); }

IoStatus choose_video_clock(const VideoClocks& clocks, u16 pipe, u32 frequency, VideoClockEntry* chosen) {
  const auto is_exact = [=](const VideoClockEntry& entry) {
    return entry.pipe == pipe && entry.frequency == frequency;
  };
  const auto exact = std::ranges::find_if(clocks.entries, is_exact);
  if (exact != clocks.entries.end()) {
    *chosen = *exact;
    return IoStatus::ok;
  }
  IoStatus status = IoStatus::error;
  for (VideoClockEntry entry : clocks.entries) {
    if (entry.pipe != pipe) continue;
    if (!(entry.flags & VideoClockEntry::kAllowComputedPll)) {
      if (entry.flags & VideoClockEntry::kExactOnly) continue;
      *chosen = entry;
      status = IoStatus::ok;
      continue;
    }
    const auto preset = std::ranges::find(clocks.presets, frequency, &PllSetting::frequency);
    entry.pll = preset != clocks.presets.end() ? *preset : find_pll_setting(frequency);
    if (!entry.pll.frequency) continue;
    entry.frequency = entry.pll.frequency;
    entry.divider = entry.pll.pre_factor;
    *chosen = entry;
    return IoStatus::ok;
  }
  return status;
}
