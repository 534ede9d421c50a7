// The heart-rate network of sense/network/heart_rate_graph.h for 16 people at once, and for whole series instead of one
// second at a time: learning needs all values of a series.
#pragma once
#include <memory>
#include <vector>

#include "sense/network/heart_rate_network.h"
#include "sense/network/heart_rate_weights.h"
#include "tools/make_heart_rate_weights/lanes.h"

constexpr u32 kInputRows = 32;      // of light and acceleration, per second
constexpr u32 kWarmUpSeconds = 16;  // seconds before the first estimate

// Rows of values for several channels. The rows before the first one are zero.
class SignalRows {
 public:
  SignalRows(u32 channels, u32 rows) : channels_(channels), values_(channels * (rows + kPaddingRowCount)) {}
  Lanes* row(s64 number) { return &values_[static_cast<u64>(number + kPaddingRowCount) * channels_]; }
  const Lanes* row(s64 number) const {
    return &values_[static_cast<u64>(number + kPaddingRowCount) * channels_];
  }
  u32 channels() const { return channels_; }

 private:
  static constexpr s64 kPaddingRowCount = 8;
  u32 channels_;
  std::vector<Lanes> values_;
};

// All numbers that are learned, as in HeartRateWeights, or their gradients. Behind them are the weights of an
// additional layer that recognises the number of steps.
class Weights {
 public:
  Weights();
  float* begin() { return values_.data(); }
  const float* begin() const { return values_.data(); }
  u32 size() const { return static_cast<u32>(values_.size()); }
  static u32 parameters();  // position of the parameters
  static u32 steps();       // position of the additional layer

 private:
  std::vector<float> values_;
};

struct Layer;
struct Signal;

class HeartRateNetwork {
 public:
  explicit HeartRateNetwork(u32 seconds);
  ~HeartRateNetwork();

  SignalRows& light();
  SignalRows& motion();
  // Calculates the output for the first `seconds`.
  void run(const Weights&, u32 seconds);
  // The logarithms of the shares of all heart rates, and of all numbers of steps per minute, with an unknown offset.
  const Lanes* heart_rates(u32 second) const;
  const Lanes* steps(u32 second) const;

  // Adds the gradients of an error with respect to the weights. `output_gradients(second, heart_rates, steps)` writes
  // those with respect to the outputs.
  template <typename Function>
  void add_gradients(const Weights& weights, u32 seconds, Weights& gradients, Function output_gradients) {
    for (u32 end = seconds; end; end -= kSliceLength) {
      begin_time_slice(end == seconds);
      for (u32 i = 0; i < kSliceLength; ++i)
        output_gradients(end - kSliceLength + i, heart_rate_gradients(i), step_gradients(i));
      backpropagate(weights, end - kSliceLength, gradients);
    }
  }

  // Sets the normalising layers' means and deviations to those of their inputs.
  void compute_normalisation(Weights&, u32 seconds);

  // Seconds that are calculated together. Sequences must consist of whole slices.
  static constexpr u32 kSliceLength = 8;

 private:
  void begin_time_slice(bool is_last);
  void backpropagate(const Weights&, u32 begin, Weights& gradients);
  Lanes* heart_rate_gradients(u32 second);
  Lanes* step_gradients(u32 second);

  std::vector<std::unique_ptr<Signal>> signals_;
  std::vector<std::unique_ptr<Layer>> layers_;
  Signal *light_, *motion_, *heart_rates_, *steps_;
};
