#include "hub/motion/activity/features.h"

#include <limits>

#pragma GCC diagnostic ignored "-Wframe-larger-than="  // the motion run loop's stack is large enough

namespace {
using Window = QVRAxisWindows::Window;

constexpr u32 kLastBinIndex = kSpectrumBinCount - 1;

// The bin with the largest value in a spectrum, or the first of them if several values are equal.
struct Peak {
  int bin = -1;  // -1: no bin is above 0
  float value = 0;
};
Peak find_peak(const Spectrum& s) {
  Peak peak;
  for (u32 k = 0; k < s.size(); ++k)
    if (s[k] > peak.value) peak = {static_cast<int>(k), s[k]};
  return peak;
}
Spectrum compute_spectrum(const Window& window) {
  Spectrum s;
  QVR_spectrum_magnitude(s, window);
  return s;
}

// Returns the unit vector of `v`, or `fallback` if `v` is zero and therefore has no direction.
Vector3 normalize_or(Vector3 v, Vector3 fallback) { return v == Vector3() ? fallback : vec3Normalize(v); }

u32 index_of_largest(Vector3 v) {
  if (v.x > v.z && v.x > v.y) return 0;
  return v.y > v.z && v.y > v.x ? 1 : 2;
}
}  // namespace

// The component of the movement along gravity, from the samples at 100 Hz.
struct QVRActivityFeatureExtractor::VerticalMovement {
  explicit VerticalMovement(const QVRAxisWindows& axes) : up(normalize_or(axes.means(), {0, 0, -1})) {
    axes.project(up, along);
    QVR_spectrum_magnitude(spectrum, along);
  }
  Vector3 up;
  Window along;
  Spectrum spectrum;
};

void QVRActivityFeatureExtractor::consumeSpectra(const QVRSpectra& spectra) {
  if (spectra.axes->rateHz == 100)
    forearm100_ = QVR_band_sum(QVR_hz_to_bin(0.4f, 100), kLastBinIndex, spectra.x);
  if (spectra.axes->rateHz != 50) return;
  x50_ = spectra.x;
  y50_ = spectra.y;
  z50_ = spectra.z;
  mean_level50_ = QVR_band_sum(0, kLastBinIndex, spectra.sum) / kSpectrumBinCount;
  low_band50_ = QVR_band_sum(1, 10, spectra.sum);
}

void QVRActivityFeatureExtractor::add_magnetometer(Vector3 field) {
  field_.push(field);
  has_new_field_ = true;
}

ActivityFeatures QVRActivityFeatureExtractor::compute() {
  ActivityFeatures out;
  compute_axis_features(out);
  compute_vertical_features(out);

  const VerticalMovement vertical(front_end_.axes100());
  compute_band_features(vertical, out);
  QVR_tilt_features(front_end_, vertical.up, vertical.along, vertical.spectrum, out.tilt_features);

  const auto energy = band_meter_.filteredEnergy();
  out.band[out.kLowBandEnergy] = energy.low;
  out.band[out.kHighBandEnergy] = energy.high;
  out.band[out.kPedallingEnergy] = energy.pedalling;

  if (has_new_field_) compute_magnetic_features();
  has_new_field_ = false;
  out.magnetic = magnetic_;
  return out;
}

void QVRActivityFeatureExtractor::compute_axis_features(ActivityFeatures& out) const {
  constexpr u32 kNineHz = 46;
  const QVRAxisWindows& axes = front_end_.axes50();
  const Vector3 variances = axes.variances(), means = axes.means();

  Spectrum combined;
  for (u32 k = 0; k < kSpectrumBinCount; ++k)
    combined[k] = std::sqrt(x50_[k] * x50_[k] + y50_[k] * y50_[k] + z50_[k] * z50_[k]);
  const float mean = QVR_band_sum(0, kLastBinIndex, combined) / kSpectrumBinCount;
  const Peak peak = find_peak(combined);
  const bool stands_out = mean != 0 && peak.value / mean > 2 && mean + peak.value > 0.125f;

  const Spectrum* const spectra[] = {&x50_, &y50_, &z50_};
  Vector3 energy;  // energy of each axis, including gravity
  for (u32 axis = 0; axis < 3; ++axis)
    energy[axis] = static_cast<float>(axes.count()) * (variances[axis] + means[axis] * means[axis]);
  const u32 heaviest = energy.y > energy.x && energy.y > energy.z   ? 1
                       : energy.x > energy.y && energy.x > energy.z ? 0
                                                                    : 2;

  out.tree.dominant_bin = stands_out ? static_cast<float>(peak.bin) : -1;
  out.tree.peak = find_peak(*spectra[index_of_largest(variances)]).value;
  out.tree.high_band = QVR_band_sum(kNineHz, kLastBinIndex, combined);
  out.tree.deviation = std::sqrt(variances.x + variances.y + variances.z);
  out.gaussian_features[out.kDominantPeak] = stands_out ? peak.value : 0;
  out.gaussian_features[out.kAxisEntropy] = QVR_spectral_entropy(*spectra[heaviest]);
  out.gaussian_features[out.kAxisEnergy] = out.band[out.kBandAxisEnergy] = energy[heaviest];
}

void QVRActivityFeatureExtractor::compute_vertical_features(ActivityFeatures& out) {
  Window along;
  front_end_.axes50().projectOntoMean(along);
  const Spectrum spectrum = compute_spectrum(along);
  const float median = along.percentile(50);

  out.tree.entropy = QVR_spectral_entropy(spectrum);
  out.gaussian_features[out.kVerticalDeviation] = along.meanAbsDeviation(median);
  out.gaussian_features[out.kMedianCrossings] = out.band[out.kBandMedianCrossings] =
      static_cast<float>(along.count_crossings(median));
  out.gaussian_features[out.kVerticalPeakBin] = out.band[out.kBandVerticalPeakBin] =
      static_cast<float>(std::max(find_peak(spectrum).bin, 0));
  vertical_stats_ = {out.gaussian_features[out.kVerticalDeviation], along.percentile(90), mean_level50_,
                     low_band50_};
}

void QVRActivityFeatureExtractor::compute_band_features(const VerticalMovement& vertical,
                                                        ActivityFeatures& out) const {
  const QVRAxisWindows& axes = front_end_.axes100();
  const u32 lo = QVR_hz_to_bin(0.39f, 100), hi = QVR_hz_to_bin(4.29f, 100);
  const Vector3 across = normalize_or(vec3Cross(vertical.up, {1, 0, 0}), {0, 1, 0});
  const Vector3 along = vec3Normalize(vec3Cross(across, vertical.up));
  const auto band_along = [&](Vector3 direction) {
    Window window;
    axes.project(direction, window);
    return QVR_band_sum(lo, hi, compute_spectrum(window));
  };
  const float up = QVR_band_sum(lo, hi, vertical.spectrum);
  const float arm = band_along(along), side = band_along(across);

  out.band[out.kVerticalMovement] = up;
  out.band[out.kMovementAlongForearm] = arm;
  out.band[out.kMovementAcrossForearm] = side;
  out.band[out.kAlongToAcrossForearmRatio] = side > 0 ? arm / side : 0;
  out.band[out.kAlongForearmToVerticalRatio] = up > 0 ? arm / up : 0;
  out.band[out.kForearmEnergy] = forearm100_;
  out.band[out.kVerticalPercentile90] = vertical.along.percentile(90);
}

void QVRActivityFeatureExtractor::compute_magnetic_features() {
  constexpr float kMicro = 1e6f;
  Spectrum s[3];
  for (u32 axis = 0; axis < 3; ++axis) QVR_windowed_spectrum(field_.axes[axis], QVR_blackman256(), s[axis]);
  magnetic_ = {-1, -std::numeric_limits<float>::infinity(),
               kMicro * QVR_band_energy3(1, 11, s[0], s[1], s[2])};
  for (u32 k = 0; k < 10; ++k) {
    const float value = (s[0][k] + s[1][k] + s[2][k]) * kMicro;
    if (value > magnetic_.peak) magnetic_ = {static_cast<float>(k), value, magnetic_.energy};
  }
}

void QVR_tilt_features(const QVRMotionFrontEnd& front_end, Vector3 up, const Window& along,
                       const Spectrum& along_spectrum, std::array<float, 5>& out) {
  const QVRAxisWindows& axes = front_end.axes100();
  Window across;  // the y axis without its component along gravity
  for (u32 i = 0; i < axes.count(); ++i) across.push(axes.axes[1].at(i) - up.y * along.at(i));

  const u32 hz5 = QVR_hz_to_bin(5, 100), hz15 = QVR_hz_to_bin(15, 100), hz25 = QVR_hz_to_bin(25, 100);
  out[0] = front_end.arm_tilt();
  out[1] = QVR_band_sum(hz15, kLastBinIndex, compute_spectrum(across));
  out[2] = std::fabs(up.z) * QVR_band_sum(hz5, hz15, along_spectrum);
  out[3] = std::fabs(up.x) * QVR_band_sum(hz15, kLastBinIndex, along_spectrum);
  out[4] = std::fabs(up.x) * QVR_band_sum(hz25, kLastBinIndex, along_spectrum);
}
