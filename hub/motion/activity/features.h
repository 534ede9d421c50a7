// What the last seconds of a movement are like, in numbers that tell one activity from another.
#pragma once
#include "hub/motion/activity/band_energy.h"

struct ActivityFeatures {
  // For the decision tree. Bins are those of 256 samples at 50 Hz.
  struct {
    float dominant_bin;  // -1: no frequency stands out
    float peak;          // of the axis that moves most
    float entropy;       // of the movement along gravity
    float high_band;     // 9 to 25 Hz
    float deviation;     // g
  } tree;

  // For the Gaussian model.
  enum Mixture {
    kSway,  // along gravity: the mean distance from the median
    kDominantPeak,
    kAxisEntropy,
    kAxisEnergy,
    kCrossings,  // of the median, along gravity
    kVerticalBin,
    kMixture
  };
  std::array<float, kMixture> mixture;

  // Of the samples at 100 Hz, in a frame of which one axis is vertical; bands are 0.4 to 4.3 Hz.
  enum Band {
    kVertical,
    kAlong,   // level, and with the forearm
    kAcross,  // level, and across it
    kAlongToAcross,
    kAlongToVertical,
    kLowEnergy,
    kHighEnergy,
    kPedalling,
    kForearm,  // the x axis, from 0.4 Hz on
    kVertical90,
    kBandCrossings,
    kBandVerticalBin,
    kBandAxisEnergy,
    kBands
  };
  std::array<float, kBands> band;

  struct {
    float dominant_bin, peak, energy;
  } magnetic;

  std::array<float, 5>
      tilt;  // the forearm's angle, then how the shaking of four bands depends on how it is held
};

// Of the movement along gravity at 50 Hz, and of all three axes together.
struct VerticalStats {
  float sway = 0, percentile90 = 0, mean_level = 0, low_band = 0;
};

class QVRActivityFeatureExtractor : public QVRSpectrumConsumer {
 public:
  explicit QVRActivityFeatureExtractor(const QVRMotionFrontEnd& front_end)
      : front_end_(front_end), band_meter_(front_end) {}
  void attach(SpectrumConsumers& consumers) {
    consumers.attach(band_meter_);
    consumers.attach(*this);
  }

  bool wantsRate(u32) const override { return false; }  // the peaks are looked for in all of them anyway
  void consumeSpectra(const QVRSpectra& spectra) override;
  void add_magnetometer(Vector3 field);

  // When an epoch's spectra have been distributed.
  ActivityFeatures compute();
  const VerticalStats& verticalStats() const { return vertical_stats_; }  // as of then

 private:
  struct Vertical;

  void describe_axes(ActivityFeatures& out) const;
  void describe_gravity(ActivityFeatures& out);
  void describe_frame(const Vertical& vertical, ActivityFeatures& out) const;
  void describe_field();

  const QVRMotionFrontEnd& front_end_;
  QVRBandEnergyMeter band_meter_;
  Spectrum x50_{}, y50_{}, z50_{};
  float mean_level50_ = 0, low_band50_ = 0, forearm100_ = 0;

  VerticalStats vertical_stats_;

  QVRAxisWindows field_{100};
  bool has_new_field_ = false;
  decltype(ActivityFeatures::magnetic) magnetic_{};  // of the field as it was when there was something new
};

// The part of the features that says how the watch is held while it shakes. `up` is where gravity comes from, `along` the
// movement in that direction.
void QVR_tilt_features(const QVRMotionFrontEnd& front_end, Vector3 up, const QVRAxisWindows::Window& along,
                       const Spectrum& along_spectrum, std::array<float, 5>& out);
