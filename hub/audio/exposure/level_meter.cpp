#include "hub/audio/exposure/level_meter.h"

#include <algorithm>
#include <cmath>

namespace {
struct FilterCoefficients {
  double b0, b1, b2, a1, a2;
};
constexpr FilterCoefficients kFilterCoefficients[2][3] = {
    {{0.991959605920948, -1.983919211841897, 0.991959605920948, -1.983886757267979, 0.983951666415814},
     {1.077027446121637, -2.154054892243273, 1.077027446121637, -1.7055096337052895, 0.715987575345399},
     {0.035098152621104, 0.350928070024583, 0.877453815527606, 0.235702260395516, 0.027777777777778}},
    {{0.997309040751777, -1.994618081503553, 0.997309040751777, -1.994614455993022, 0.994621707014084},
     {1.192720420031986, -2.385440840063971, 1.192720420031986, -1.89387049472307, 0.895159769094661},
     {0.167791179137499, 0.347292313155128, 0.484916507707373, 0.0, 0.0}},
};
}  // namespace

void AWeighting::process(std::span<double> samples) {
  for (u32 i = 0; i < kStageCount; ++i) {
    const auto [b0, b1, b2, a1, a2] = kFilterCoefficients[rate][i];
    SamplePair in = history_[i], out = history_[i + 1];
    for (double& sample : samples) {
      const double x = sample;
      sample = b0 * x + b1 * in.latest + b2 * in.before - a1 * out.latest - a2 * out.before;
      in = {x, in.latest};
      out = {sample, out.latest};
    }
    history_[i] = in;
    if (i + 1 == kStageCount) history_[kStageCount] = out;
  }
}

void LevelMeter::process(std::span<double> samples, bool counts) {
  filter_.process(samples);
  if (!counts) return;
  double sum = sum_;
  for (const double sample : samples) {
    const float weighted = static_cast<float>(sample);
    sum += weighted * weighted;
  }
  sum_ = sum;
  count_ += samples.size();
}

float LevelMeter::level(float calibration) const {
  constexpr double kSilence = 1e-10f;
  if (!count_) return 0;
  return static_cast<float>(std::max(0.0, 10 * std::log10(std::max(sum_, kSilence) / count_) + calibration));
}

void LevelMeter::reset(bool with_filter) {
  if (with_filter) filter_.reset();
  sum_ = count_ = 0;
}
