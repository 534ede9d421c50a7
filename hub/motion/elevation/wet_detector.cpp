#include "hub/motion/elevation/wet_detector.h"

#include <array>

#include "hub/motion/core/log.h"
#include "hub/motion/maths/covariance.h"

namespace {
// Terms of the regression: a constant, the time, and the acceleration on the three axes.
constexpr u32 kRegressionTermCount = 5;
constexpr u64 kDryingTime = 720'000'000;
using RegressionTerms = std::array<float, kRegressionTermCount>;

struct SamplePairs {
  const QVRPressureSmoother& pressure;
  const QVRBarometerWetDetector::Movement& movement;

  // Calls `handle` for each pressure sample, relative to the first sample, with the acceleration at the same time.
  // Returns false if there are not enough samples of pressure or acceleration.
  template <typename Handle>
  bool for_each(Handle handle) const {
    constexpr u64 kLatency = 18'000;
    constexpr u32 kPressures = QVRPressureSmoother::kWindowDuration,
                  kMovements = QVRAxisWindows::kSampleCount;
    if (!movement.axes.is_full() || !pressure.window().is_full() || !pressure.intervals().is_full())
      return false;
    const u64 step = pressure.intervals().sum(0, 3) / 3, interval = movement.interval;
    const u64 first = pressure.last_sample_time() - (kPressures - 1) * step;
    const u64 last_measured = movement.axes.timestamp - kLatency;
    const u64 first_measured = last_measured - (kMovements - 1) * interval;
    if (first > last_measured || pressure.last_sample_time() < first_measured) {
      QVR_LOG("QVRBarometerWetDetector,Pressure and accel buffer do not overlap");
      return false;
    }
    float reference = pressure.window().at(0);
    for (u32 i = 0; i < kPressures; ++i) {
      const u64 time = first + i * step;
      if (time < first_measured) {
        reference = pressure.window().at(i);
        continue;
      }
      const u64 nearest = std::min<u64>((time - first_measured + interval / 2) / interval, kMovements - 1);
      const Vector3 acceleration = movement.axes.sample(static_cast<u32>(nearest));
      handle(RegressionTerms{1, static_cast<float>(i), acceleration.x,
                             movement.y_sign_away_from_thumb * acceleration.y, acceleration.z},
             pressure.window().at(i) - reference);
    }
    return true;
  }
};

// The sums that are needed to solve the regression for any subset of its terms.
struct Regression {
  float products[kRegressionTermCount][kRegressionTermCount]{}, with_pressure[kRegressionTermCount]{};
  float count = 0, sum = 0;

  void add(const RegressionTerms& terms, float y) {
    for (u32 row = 0; row < kRegressionTermCount; ++row) {
      with_pressure[row] += terms[row] * y;
      for (u32 column = 0; column < kRegressionTermCount; ++column)
        products[row][column] += terms[row] * terms[column];
    }
    ++count;
    sum += y;
  }

  // Computes the weights of the terms in `used`; the weights of all other terms become 0.
  template <u32 n>
  bool solve(const std::array<u8, n>& used, RegressionTerms& weights) const {
    float normal[n * n], solution[n];
    for (u32 row = 0; row < n; ++row) {
      solution[row] = with_pressure[used[row]];
      for (u32 column = 0; column < n; ++column) normal[row + n * column] = products[used[row]][used[column]];
    }
    QVRUDCovariance<n> factors;
    if (!udFactorize<n>(normal, factors) || !ud_solve<n>(factors, solution)) return false;
    weights = {};
    for (u32 i = 0; i < n; ++i) weights[used[i]] = solution[i];
    return true;
  }
};

float predict(const RegressionTerms& weights, const RegressionTerms& terms) {
  float sum = 0;
  for (u32 i = 0; i < kRegressionTermCount; ++i) sum += weights[i] * terms[i];
  return sum;
}
}  // namespace

bool QVRBarometerWetDetector::evaluate_wetness(const QVRPressureSmoother& pressure, const Movement& movement,
                                               bool& is_wet) const {
  // Under water, an acceleration of 1 g along y raises the pressure by more than `kMinWeight`, in pascals.
  constexpr float kExplained = 0.73f, kSignificant = 147, kMinWeight = 12.83f;
  const SamplePairs pairs{pressure, movement};
  Regression regression;
  if (!pairs.for_each([&](const RegressionTerms& terms, float y) { regression.add(terms, y); })) return false;
  const float n = regression.count, time = regression.products[0][1];
  if (n < 1 || n * regression.products[1][1] - time * time < 0.01f) return false;

  RegressionTerms all, without_y, without_z;
  if (!regression.solve<5>({0, 1, 2, 3, 4}, all) || !regression.solve<4>({0, 1, 2, 4}, without_y) ||
      !regression.solve<4>({0, 1, 2, 3}, without_z))
    return false;
  const float mean = regression.sum / n;
  // Sums of squares. `total` is the variation of the pressure. The others are the parts of it that a regression does
  // not explain: with all terms, without the y axis, and without the z axis.
  float total = 0, unexplained = 0, unexplained_without_y = 0, unexplained_without_z = 0;
  pairs.for_each([&](const RegressionTerms& terms, float y) {
    const auto square = [](float x) { return x * x; };
    total += square(y - mean);
    unexplained += square(y - predict(all, terms));
    unexplained_without_y += square(y - predict(without_y, terms));
    unexplained_without_z += square(y - predict(without_z, terms));
  });
  const float by_y = (unexplained_without_y - unexplained) / unexplained * (n - kRegressionTermCount);
  const float by_z = (unexplained_without_z - unexplained) / unexplained * (n - kRegressionTermCount);
  is_wet = 1 - unexplained / total > kExplained && by_y > by_z && by_y > kSignificant && all[3] > kMinWeight;
  return true;
}

void QVRBarometerWetDetector::update(const QVRPressureSmoother& pressure, const Movement& movement,
                                     bool steps_strongly) {
  if (is_wet_ && movement.time - last_wet_ > kDryingTime) {
    votes_.clear();
    is_wet_ = false;
  }
  bool is_wet;
  if (steps_strongly && evaluate_wetness(pressure, movement, is_wet)) update_state(is_wet, movement.time);
}

void QVRBarometerWetDetector::update_state(bool vote, u64 time) {
  constexpr u32 kEnough = 3;
  constexpr u8 kLongAgo = 140;
  votes_.push(vote);
  if (votes_.is_full() && votes_.total() >= kEnough) {
    is_wet_ = true;
    last_wet_ = time;
    since_wet_ = 0;
    return;
  }
  if (since_wet_ < kLongAgo) ++since_wet_;
  if (since_wet_ == kLongAgo || time - last_wet_ > kDryingTime) is_wet_ = false;
}
