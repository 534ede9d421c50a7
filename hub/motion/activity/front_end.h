// Keeps the accelerometer's last 256 samples at each of three rates: 100, 50 and 25 Hz.
#pragma once
#include "hub/motion/maths/iir_filter.h"
#include "hub/motion/maths/spectra.h"

// How the watch is worn, which determines the directions of the x and y axes.
struct Orientation {
  u32 wrist = 0, crown = 1;  // the side of the wrist and of the crown: 0 left, 1 right

  // Returns 1 if the x axis points to the elbow, or -1 if it points to the hand.
  constexpr float tilt_sign() const { return wrist == crown ? 1 : -1; }
  // Returns 1 if the y axis points away from the thumb, or -1 if it points to the thumb's side.
  constexpr float y_sign_away_from_thumb() const { return crown ? 1 : -1; }
};

class QVRMotionFrontEnd {
 public:
  static constexpr u32 kBatchSize = 32;

  // Takes samples at 100 Hz in g. `time` is the time of the last sample in microseconds.
  void processBatch(std::span<const Vector3, kBatchSize> samples, u64 time);
  void processEpoch();  // must be called once every 128 samples at 50 Hz, when the windows at 50 Hz are full

  u64 time() const { return axes100_.timestamp; }
  const QVRAxisWindows& bufferForRate(u32 rateHz) const;
  const QVRAxisWindows& axes100() const { return axes100_; }
  const QVRAxisWindows& axes50() const { return axes50_; }
  const QVRAxisWindows& axes25() const { return axes25_; }
  // Returns the magnitude of the acceleration at 50 Hz.
  const QVRAxisWindows::Window& magnitude() const { return magnitude_; }
  const QVRAxisWindows::Window& tilt() const { return tilt_; }  // tilt of the z axis during the last epoch
  float tiltAverage() const { return tilt_average_; }

  // Returns the angle between an axis and the horizontal plane in radians, from the mean of the samples `start` to
  // `end`. The angle is positive if the axis points up, and 0 if there are not enough samples.
  float tiltAngle(u32 rateHz, u32 axis, u32 start, u32 end) const;
  float arm_tilt() const;  // tilt of the x axis, from all samples at 100 Hz
  // Returns how far the thumb's side of the wrist points up on average: 1 up, 0 horizontally, -1 down.
  float upward_component_of_thumb_side() const {
    return orientation_.y_sign_away_from_thumb() * axes50_.axes[1].mean();
  }

  void setOrientation(Orientation orientation) { orientation_ = orientation; }
  Orientation orientation() const { return orientation_; }

  // An optional rotation of the samples at 50 Hz: by `a` about the y axis, then by `b` about the new x axis.
  struct Rotation {
    bool is_enabled = false;
    float b = 0, a = 0;  // in radians
  } rotation;
  SampleStatistics frameStats(u32 axis) const { return frame().axes[axis].statistics(); }
  SampleStatistics recentStats(u32 axis) const;  // statistics of the last 16 samples

 private:
  static const QVRIIRCoefficients kAntiAliasFilter;

  void decimate(std::span<const Vector3, kBatchSize> samples);
  void add_50hz_sample(Vector3 sample);
  const QVRAxisWindows& frame() const { return rotation.is_enabled ? rotated_ : axes50_; }

  QVRAxisWindows axes100_{100}, axes50_{50}, axes25_{25}, rotated_{50};
  QVRAxisWindows::Window magnitude_, tilt_;
  float tilt_average_ = 0;
  QVRIIRFilter3<2> anti_alias_{kAntiAliasFilter};
  Orientation orientation_;
};

// Computes each spectrum that any consumer needs, and passes it to all consumers, beginning with the lowest sample
// rate.
void QVR_distribute_spectra(const QVRMotionFrontEnd& front_end, SpectrumConsumers& consumers);
