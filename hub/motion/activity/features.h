// Features of the last seconds of movement, with which the classifiers distinguish activities.
#pragma once
#include "hub/motion/activity/band_energy.h"

struct ActivityFeatures {
  // Inputs of the decision tree. Bins are those of a spectrum of 256 samples at 50 Hz.
  struct {
    float dominant_bin;  // the strongest bin; -1: none stands out
    float peak;          // highest value in the spectrum of the axis that moves most
    float entropy;       // spectral entropy of the movement along gravity
    float high_band;     // sum of the spectrum from 9 to 25 Hz
    float deviation;     // standard deviation of the acceleration in g
  } tree;

  // Inputs of the Gaussian model.
  enum GaussianFeature {
    kVerticalDeviation,  // mean distance of the acceleration along gravity from its median
    kDominantPeak,
    kAxisEntropy,
    kAxisEnergy,
    kMedianCrossings,  // how often the acceleration along gravity crosses its median
    kVerticalPeakBin,
    kGaussianFeatureCount
  };
  std::array<float, kGaussianFeatureCount> gaussian_features;

  // Computed from the samples at 100 Hz, in a frame with one vertical axis. Bands are 0.4 to 4.3 Hz unless stated
  // otherwise.
  enum BandFeature {
    kVerticalMovement,
    kMovementAlongForearm,   // horizontal, in the direction of the forearm
    kMovementAcrossForearm,  // horizontal, across the forearm
    kAlongToAcrossForearmRatio,
    kAlongForearmToVerticalRatio,
    kLowBandEnergy,
    kHighBandEnergy,
    kPedallingEnergy,
    kForearmEnergy,  // movement of the x axis, from 0.4 Hz upwards
    kVerticalPercentile90,
    kBandMedianCrossings,
    kBandVerticalPeakBin,
    kBandAxisEnergy,
    kBandFeatureCount
  };
  std::array<float, kBandFeatureCount> band;

  struct {
    float dominant_bin, peak, energy;
  } magnetic;

  // The tilt of the forearm, then the energies of four frequency bands of the acceleration. The last three are
  // multiplied by a component of the direction of gravity, so that they also depend on the tilt.
  std::array<float, 5> tilt_features;
};

// Movement in an epoch, from the samples at 50 Hz. `vertical_deviation` and `percentile90` describe the movement along
// gravity; `mean_level` and `low_band` are computed from the spectra of all three axes.
struct VerticalMovementStats {
  float vertical_deviation = 0, percentile90 = 0, mean_level = 0, low_band = 0;
};

class QVRActivityFeatureExtractor : public QVRSpectrumConsumer {
 public:
  explicit QVRActivityFeatureExtractor(const QVRMotionFrontEnd& front_end)
      : front_end_(front_end), band_meter_(front_end) {}
  void attach(SpectrumConsumers& consumers) {
    consumers.attach(band_meter_);
    consumers.attach(*this);
  }

  bool wantsRate(u32) const override { return false; }  // QVRSpectralPeakFinder requests all rates
  void consumeSpectra(const QVRSpectra& spectra) override;
  void add_magnetometer(Vector3 field);

  // Computes the features of an epoch. Must be called after the epoch's spectra were distributed.
  ActivityFeatures compute();
  // Returns the statistics of the last compute().
  const VerticalMovementStats& verticalStats() const { return vertical_stats_; }

 private:
  struct VerticalMovement;

  void compute_axis_features(ActivityFeatures& out) const;
  void compute_vertical_features(ActivityFeatures& out);
  void compute_band_features(const VerticalMovement& vertical, ActivityFeatures& out) const;
  void compute_magnetic_features();

  const QVRMotionFrontEnd& front_end_;
  QVRBandEnergyMeter band_meter_;
  Spectrum x50_{}, y50_{}, z50_{};
  float mean_level50_ = 0, low_band50_ = 0, forearm100_ = 0;

  VerticalMovementStats vertical_stats_;

  QVRAxisWindows field_{100};
  bool has_new_field_ = false;
  // Features of the magnetic field, computed when it last had new samples.
  decltype(ActivityFeatures::magnetic) magnetic_{};
};

// Computes the features that describe how the watch is held while it shakes. `up` is the direction opposite to gravity,
// and `along` is the acceleration in the direction of `up`.
void QVR_tilt_features(const QVRMotionFrontEnd& front_end, Vector3 up, const QVRAxisWindows::Window& along,
                       const Spectrum& along_spectrum, std::array<float, 5>& out);
