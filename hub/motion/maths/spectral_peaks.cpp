#include "hub/motion/maths/spectral_peaks.h"

#include "hub/motion/maths/order.h"

namespace spectral_peaks {
namespace {
float bin_width(u32 rateHz) { return static_cast<float>(rateHz) * 0.25f * (1.f / 64); }

u32 widest_side(u32 rateHz) { return rateHz == 50 ? 3 : rateHz == 25 ? 4 : 1; }
}  // namespace

u32 candidates(std::span<Candidate> out, const Spectrum& s, u32 rateHz, FrequencyBand band, float ratio,
               float spacing) {
  const float width = bin_width(rateHz), top = kSpectrumBins - 1;
  const u32 lo = static_cast<u32>(std::fmin(band.lowest / width, top) + 0.5f);
  const u32 hi = static_cast<u32>(std::fmin(band.highest / width, top));
  u32 count = 0;
  for (u32 k = std::max(lo, 2u); k < std::min(hi, kSpectrumBins - 2); ++k) {
    if (!(s[k] >= s[k - 1] && s[k + 1] <= s[k] && s[k - 2] / s[k] <= ratio)) continue;
    const Candidate found = {static_cast<float>(k) * width, s[k]};
    if (count && found.frequency - out[count - 1].frequency < spacing * width) {
      if (out[count - 1].value / found.value < 0.9f) out[count - 1] = found;
      continue;
    }
    out[count++] = found;
    if (count == out.size()) break;
  }
  QVR_selection_sort(out.first(count),
                     [](const Candidate& a, const Candidate& b) { return a.value < b.value; });
  return count;
}

Side side(const Spectrum& s, u32 bin, int direction, u32 rateHz) {
  const u32 widest = widest_side(rateHz), reach = std::min({bin, kSpectrumBins - 1 - bin, 6u});
  const auto value = [&](u32 distance) { return s[bin + direction * static_cast<int>(distance)]; };
  Side side;
  if (reach <= 1) return side;
  float steepest = value(0) - value(1);
  for (u32 k = 0; !side.run; ++k) {
    const float drop = value(k + 1) - value(k + 2);
    steepest = std::fmax(steepest, drop);
    if (!side.edge && (drop < 0.1f * steepest || k == widest - 1)) side.edge = k + 1;
    if (drop < 0 || k == reach - 2) side.run = k + 1;
  }
  if (!side.edge) side.edge = side.run;
  return side;
}

bool evaluate(QVRSpectralPeak& out, u32 bin, float value, const Spectrum& s, u32 rateHz, float floor,
              float least_quality) {
  const float left = std::fmax(floor, s[bin - side(s, bin, -1, rateHz).edge]);
  const float right = std::fmax(floor, s[bin + side(s, bin, 1, rateHz).edge]);
  const float quality = (value - (left + right) / 2) / value;
  if (!(quality >= least_quality)) return false;
  out.magnitude = value;
  out.quality = quality;
  return true;
}

SpectralPeaks find(const Spectrum& s, u32 rateHz, FrequencyBand band, float floor) {
  constexpr float kRatio = 1.2f, kSpacing = 2.5f, kLeastQuality = 0.42f;
  std::array<Candidate, 20> found;
  SpectralPeaks peaks;
  const u32 considered = std::min<u32>(candidates(found, s, rateHz, band, kRatio, kSpacing), peaks.size());
  u32 count = 0;
  for (const auto [frequency, value] : std::span(found).first(considered)) {
    const u32 bin = static_cast<u32>(frequency / bin_width(rateHz));
    if (evaluate(peaks[count], bin, value, s, rateHz, floor, kLeastQuality))
      peaks[count++].frequency = frequency;
  }
  return peaks;
}
}  // namespace spectral_peaks
