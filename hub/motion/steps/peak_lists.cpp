#include "hub/motion/steps/peak_lists.h"

#include "hub/motion/maths/order.h"

using namespace steps;

SpectralPeaks steps::filterPeaks(const SpectralPeaks& list, PeakOrder order, float min_magnitude,
                                 float min_quality) {
  constexpr float kLowest = 0.4f;
  SpectralPeaks kept{};
  u32 count = 0;
  for (const QVRSpectralPeak& peak : list)
    if (peak.frequency >= kLowest && peak.quality >= min_quality && peak.magnitude > min_magnitude)
      kept[count++] = peak;
  const bool by_frequency =
      order == PeakOrder::kAscendingFrequency || order == PeakOrder::kDescendingFrequency;
  const bool is_rising = order == PeakOrder::kAscendingFrequency || order == PeakOrder::kAscendingMagnitude;
  const auto key = by_frequency ? &QVRSpectralPeak::frequency : &QVRSpectralPeak::magnitude;
  QVR_selection_sort(std::span(kept).first(count), [&](const QVRSpectralPeak& a, const QVRSpectralPeak& b) {
    return is_rising ? a.*key > b.*key : a.*key < b.*key;
  });
  return kept;
}

QVRSpectralPeak steps::strongPeak(const SpectralPeaks& list, float reference) {
  constexpr float kClear = 0.55f;
  QVRSpectralPeak last;
  for (u32 i = 0; i < 2; ++i) {
    const QVRSpectralPeak& peak = list[i];
    if (!(peak.quality > kClear)) continue;
    if (peak.magnitude * (peak.quality + 0.45f) > 0.2f * reference) return peak;
    last = peak;
  }
  return last;
}

QVRSpectralPeak steps::doublePeak(const SpectralPeaks& list, float frequency) {
  if (frequency == 0) return {};
  for (u32 i = 1; i < list.size() && list[i].frequency >= 0.4f; ++i)
    if (list[i].frequency > frequency && isHalf(frequency, list[i].frequency, kNarrowFrequencyTolerance))
      return list[i];
  return {};
}

namespace {
float peak_level(const SpectralPeaks& rising, const QVRSpectralPeak& highest,
                 const QVRPeakSummary::Limits& limits) {
  constexpr u32 kMax = 4;
  constexpr float kSpacing = 0.4f, kClear = 0.5f;
  const float lowest = limits.is_alternate ? 0.3f : 0.5f;
  float level = 0, previous = 0;
  u32 count = 0;
  for (const QVRSpectralPeak& peak : rising) {
    if (peak.frequency > limits.highest || peak.frequency < lowest || peak.frequency < previous + kSpacing)
      continue;
    previous = peak.frequency;
    const bool is_below_clear =
        highest.quality > kClear && isHalf(peak.frequency, highest.frequency, kNarrowFrequencyTolerance);
    if (!(peak.quality > kClear) && !is_below_clear) continue;
    level += std::sqrt(peak.magnitude);
    if (++count == kMax) break;
  }
  const bool is_slow_alone = rising[0].frequency < 1.5f && count < 2;
  return is_slow_alone && !limits.is_alternate ? 0 : level;
}
}  // namespace

void QVRPeakSummary::summarize(const SpectralPeaks& list, const Limits& limits) {
  const SpectralPeaks rising = filterPeaks(list, PeakOrder::kAscendingFrequency, 0, limits.min_quality);
  strong = strongPeak(rising, list[0].magnitude);
  twice = doublePeak(rising, strong.frequency);
  const float now = peak_level(rising, list[0], limits);
  level = 0 < now && now < level ? 0.3f * now + 0.7f * level : now;
}
