// Features of the last 1.5 seconds of acceleration: mean, extremes and deviation, and their changes from short to long
// windows. Numbers have 12 fractional bits.
#pragma once
#include <array>

#include "common/types.h"

class AccelerationStatistics {
 public:
  static constexpr u32 kFeatureCount = 157;
  static constexpr u32 kRate = 100;  // samples a second that add() expects
  using Features = std::array<s16, kFeatureCount>;

  void add(const std::array<float, 3>& acceleration);  // in g
  // Adds this number of points on the line from the acceleration of the previous call to this one.
  void interpolate(const std::array<float, 3>& acceleration, u32 points);
  const Features& features() const { return features_; }

 private:
  static constexpr u32 kHistoryLength = 150, kWindowCount = 7;
  struct Window {
    double sum = 0, squares = 0;
  };
  struct Axis {
    std::array<s16, kHistoryLength> history{};  // the last values, newest first
    u32 count = 0;
    std::array<Window, kWindowCount> windows{};

    void sum(s16 value);
    void add_to_history(s16 value);
  };

  void update_means(const Axis& axis, u32 axis_index);
  void update_extremes(const Axis& axis, u32 axis_index);

  std::array<float, 3> previous_{};
  std::array<Axis, 3> axes_{};
  Features features_{};
};
