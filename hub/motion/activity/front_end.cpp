#include "hub/motion/activity/front_end.h"

#include "kernel/crash.h"

// A Butterworth low-pass filter with its corner at an eighth of the sample rate.
constexpr float kAntiAliasNumerator[] = {0.097631f, 0.195262f, 0.097631f},
                kAntiAliasDenominator[] = {1, -0.942809f, 0.333333f};
constinit const QVRIIRCoefficients QVRMotionFrontEnd::kAntiAliasFilter = {kAntiAliasNumerator,
                                                                          kAntiAliasDenominator, 2};

void QVRMotionFrontEnd::processBatch(std::span<const Vector3, kBatchSize> samples, u64 time) {
  for (const Vector3& sample : samples) axes100_.push(sample);
  axes100_.timestamp = axes50_.timestamp = axes25_.timestamp = rotated_.timestamp = time;
  decimate(samples);
}

void QVRMotionFrontEnd::decimate(std::span<const Vector3, kBatchSize> samples) {
  for (u32 i = 0; i < kBatchSize; ++i) {
    const Vector3 smooth = anti_alias_.filter(samples[i]);
    if (i % 2) continue;
    add_50hz_sample(smooth);
    if (i % 4 == 0) axes25_.push(smooth);
  }
}

void QVRMotionFrontEnd::add_50hz_sample(Vector3 sample) {
  axes50_.push(sample);
  magnitude_.push(vec3Norm(sample));
  if (!rotation.is_enabled) return;
  const float c1 = std::cos(rotation.a), s1 = std::sin(rotation.a);
  const float c2 = std::cos(rotation.b), s2 = std::sin(rotation.b);
  const auto [x, y, z] = sample;
  const float forward = s1 * x + c1 * z;
  rotated_.push({c1 * x - s1 * z, s2 * forward + c2 * y, c2 * forward - s2 * y});
}

void QVRMotionFrontEnd::processEpoch() {
  tilt_.clear();
  for (u32 i = 0; i < axes50_.count(); ++i) {
    const auto [x, y, z] = axes50_.sample(i);
    tilt_.push(std::atan2(std::sqrt(x * x + y * y), -z));
  }
  tilt_average_ = 0.995f * tilt_average_ + 0.005f * tilt_.mean();
}

const QVRAxisWindows& QVRMotionFrontEnd::bufferForRate(u32 rateHz) const {
  switch (rateHz) {
    case 100: return axes100_;
    case 50: return axes50_;
    case 25: return axes25_;
  }
  QVR_LOG("Developer error. Specified rate does not exist.");
  KSQ_abort("Developer error. Specified rate does not exist.");
}

namespace {
float tilt_from_components(float along, float across1, float across2) {
  return std::atan2(along, std::sqrt(across1 * across1 + across2 * across2));
}
}  // namespace

float QVRMotionFrontEnd::tiltAngle(u32 rateHz, u32 axis, u32 start, u32 end) const {
  const QVRAxisWindows& windows = bufferForRate(rateHz);
  if (windows.count() <= end || end < start) return 0;
  const u32 n = end - start + 1;
  const auto mean = [&](u32 of) {
    return QVR_window_range_mean(windows.axes[of % 3], start, n, 1 / static_cast<float>(n));
  };
  return orientation_.tilt_sign() * tilt_from_components(mean(axis), mean(axis + 1), mean(axis + 2));
}

float QVRMotionFrontEnd::arm_tilt() const {
  if (!axes100_.is_full()) return 0;
  const auto [x, y, z] = axes100_.means();
  return orientation_.tilt_sign() * tilt_from_components(x, y, z);
}

SampleStatistics QVRMotionFrontEnd::recentStats(u32 axis) const {
  SampleStatistics recent;
  QVR_window_last16(frame().axes[axis], recent);
  return recent;
}

void QVR_distribute_spectra(const QVRMotionFrontEnd& front_end, SpectrumConsumers& consumers) {
  for (const QVRAxisWindows* axes : {&front_end.axes25(), &front_end.axes50(), &front_end.axes100()})
    consumers.deliver_spectra(*axes);
}
