#include "hub/motion/maths/peak_finder.h"

#include "hub/motion/maths/order.h"

namespace {
u32 max_flank_width(u32 rateHz) {
  switch (rateHz) {
    case 100: return 1;
    case 50: return 3;
    case 25: return 4;
  }
  QVR_LOG("Unexpected data rate!\n");
  return 1;
}
}  // namespace

void QVRSpectralPeakFinder::consumeSpectra(const QVRSpectra& spectra) {
  constexpr float kAxisFloor = 0.08f, kSumFloor = 0.12f;
  const u32 rate = spectra.axes->rateHz;
  if (rate != 100 && rate != 50 && rate != 25) {
    QVR_LOG("Unexpected data rate!\n");
    return;
  }
  SpectralPeakSet& set = rate == 100 ? peaks100 : rate == 50 ? peaks50 : peaks25;
  findPeaks(set[0], spectra.x, rate, band, kAxisFloor);
  findPeaks(set[1], spectra.y, rate, band, kAxisFloor);
  findPeaks(set[2], spectra.z, rate, band, kAxisFloor);
  findPeaks(set[kSumSpectrumIndex], spectra.sum, rate, band, kSumFloor);
  if (rate == 50) sum_amplitudes_by_band(spectra.sum);
}

void QVRSpectralPeakFinder::sum_amplitudes_by_band(const Spectrum& sum) {
  constexpr u32 kFirst = 2, kThreeHz = 15, kNineHz = 46;
  const auto amplitudes = [&](u32 from, u32 to) {
    float total = 0;
    for (u32 k = from; k < to; ++k) total += 0.25f * std::sqrt(sum[k]);
    return total;
  };
  lowSum50 = amplitudes(kFirst, kThreeHz + 1);
  highSum50 = amplitudes(kThreeHz + 1, kNineHz);
}

u32 QVRSpectralPeakFinder::candidatePeaks(std::span<Candidate> out, const Spectrum& s, u32 rateHz,
                                          FrequencyBand band, float ratio, float spacing) {
  const float width = spectral_bin_width(rateHz), top = kSpectrumBinCount - 1;
  const u32 lo = static_cast<u32>(std::fmin(band.lowest / width, top) + 0.5f);
  const u32 hi = static_cast<u32>(std::fmin(band.highest / width, top));
  u32 count = 0;
  for (u32 k = std::max(lo, 2u); k < std::min(hi, kSpectrumBinCount - 2); ++k) {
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

QVRSpectralPeakFinder::Flank QVRSpectralPeakFinder::sideExtent(const Spectrum& s, u32 bin, int direction,
                                                               u32 rateHz) {
  const u32 widest = max_flank_width(rateHz), reach = std::min({bin, kSpectrumBinCount - 1 - bin, 6u});
  const auto value = [&](u32 distance) { return s[bin + direction * static_cast<int>(distance)]; };
  Flank side;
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

bool QVRSpectralPeakFinder::evaluatePeak(QVRSpectralPeak& out, u32 bin, float value, const Spectrum& s,
                                         u32 rateHz, float floor, float min_quality) {
  const float left = std::fmax(floor, s[bin - sideExtent(s, bin, -1, rateHz).edge]);
  const float right = std::fmax(floor, s[bin + sideExtent(s, bin, 1, rateHz).edge]);
  const float quality = (value - (left + right) / 2) / value;
  if (!(quality >= min_quality)) return false;
  out.magnitude = value;
  out.quality = quality;
  return true;
}

void QVRSpectralPeakFinder::findPeaks(SpectralPeaks& list, const Spectrum& s, u32 rateHz, FrequencyBand band,
                                      float floor) {
  constexpr float kRatio = 1.2f, kSpacing = 2.5f, kMinQuality = 0.42f;
  std::array<Candidate, 20> found;
  const u32 most = static_cast<u32>(list.size());
  const u32 considered = std::min(candidatePeaks(found, s, rateHz, band, kRatio, kSpacing), most);
  list = {};
  u32 count = 0;
  for (const auto [frequency, value] : std::span(found).first(considered)) {
    const u32 bin = static_cast<u32>(frequency / spectral_bin_width(rateHz));
    if (evaluatePeak(list[count], bin, value, s, rateHz, floor, kMinQuality))
      list[count++].frequency = frequency;
  }
}
