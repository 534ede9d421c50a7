// What the accelerometer has felt lately, at 100, 50 and 25 Hz: the last 256 samples of each.
#pragma once
#include "hub/motion/maths/iir_filter.h"
#include "hub/motion/maths/spectra.h"

// How the watch is worn. It tells whether the x axis points to the hand or to the elbow.
struct Orientation {
  u32 wrist = 0, crown = 1;  // on which side: 0 left, 1 right

  constexpr float tilt_sign() const { return wrist == crown ? 1 : -1; }
};

class QVRMotionFrontEnd {
 public:
  static constexpr u32 kBatch = 32;

  // Samples at 100 Hz, in g, and the time of the last one in microseconds.
  void processBatch(std::span<const Vector3, kBatch> samples, u64 time);
  void processEpoch();  // when the windows at 50 Hz are full, once in 128 samples

  u64 time() const { return axes100_.timestamp; }
  const QVRAxisWindows& bufferForRate(u32 rateHz) const;
  const QVRAxisWindows& axes100() const { return axes100_; }
  const QVRAxisWindows& axes50() const { return axes50_; }
  const QVRAxisWindows& axes25() const { return axes25_; }
  const QVRAxisWindows::Window& magnitude() const { return magnitude_; }  // at 50 Hz
  const QVRAxisWindows::Window& tilt() const { return tilt_; }            // of the z axis, of the last epoch
  float tiltAverage() const { return tilt_average_; }

  // How far an axis points up, in radians, by the mean of the samples from `start` to `end`. 0: they are not there.
  float tiltAngle(u32 rateHz, float sign, u32 axis, u32 start, u32 end) const;
  float tiltAngle(u32 rateHz, u32 axis, u32 start, u32 end) const {
    return tiltAngle(rateHz, orientation_.tilt_sign(), axis, start, end);
  }
  float arm_tilt() const;  // of the x axis, by all samples at 100 Hz

  void setOrientation(Orientation orientation) { orientation_ = orientation; }

  // The samples at 50 Hz in another frame: turned by `a` about the y axis, then by `b` about the new x axis.
  struct Rotation {
    bool is_enabled = false;
    float b = 0, a = 0;  // radians
  } rotation;
  Spread frameStats(u32 axis) const { return frame().axes[axis].spread(); }
  Spread recentStats(u32 axis) const;  // of the last 16 samples

 private:
  static const QVRIIRCoefficients kAntiAlias;

  void decimate(std::span<const Vector3, kBatch> samples);
  void take50(Vector3 sample);
  const QVRAxisWindows& frame() const { return rotation.is_enabled ? rotated_ : axes50_; }

  QVRAxisWindows axes100_{100}, axes50_{50}, axes25_{25}, rotated_{50};
  QVRAxisWindows::Window magnitude_, tilt_;
  float tilt_average_ = 0;
  QVRIIRFilter3<2> anti_alias_{kAntiAlias};
  Orientation orientation_;
};

// Every spectrum that somebody wants, of the slowest samples first.
void QVR_distribute_spectra(const QVRMotionFrontEnd& front_end, SpectrumConsumers& consumers);
