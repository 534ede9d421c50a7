#include "tools/make_heart_rate_weights/network.h"

#include <algorithm>
#include <cmath>

#include "tools/make_heart_rate_weights/products.h"

using namespace heart_rate_network;

namespace {
constexpr u32 kSliceLength = HeartRateNetwork::kSliceLength;
}

// The values of a blob, and the gradients of one slice.
struct Signal {
  Signal(u32 channels, u32 width, u32 seconds)
      : channels(channels),
        width(width),
        values(channels, width * seconds),
        gradients(channels, width * kSliceLength + 8) {}

  // Slices are processed backwards. The first gradients of a slice are kept behind those of the slice before it. A
  // layer may already have written the gradients of its last row.
  void begin_time_slice(bool is_last) {
    Lanes *const begin = gradients.row(0), *const end = gradients.row(width * kSliceLength);
    std::copy_n(begin, 8 * channels, end);
    std::fill(begin, end, Lanes{});
    std::copy_n(gradients.row(-1), channels, end - channels);
    std::fill_n(gradients.row(-1), channels, Lanes{});
    if (is_last) std::fill(end - channels, end + 8 * channels, Lanes{});
  }

  u32 channels, width;  // width: rows per second
  SignalRows values, gradients;
};

struct Layer {
  virtual ~Layer() = default;
  virtual void run(const float* weights, u32 begin) = 0;  // calculates the slice that begins with a second
  virtual void backpropagate(const float* weights, u32 begin, float* gradients) = 0;
  virtual void measure_statistics(float*, u32) {}
};

namespace {
struct Convolution : Layer {
  Convolution(Signal& input, Signal& output, u32 taps, bool is_rectified, u32 weights, const u32* biases)
      : input(input),
        output(output),
        sizes{output.channels, input.channels, taps},
        is_rectified(is_rectified),
        weights(weights),
        has_biases(biases),
        biases(biases ? *biases : 0) {}

  void run(const float* all, u32 begin) override {
    const u32 rows = output.width * kSliceLength;
    Lanes* const to = output.values.row(begin * output.width);
    for (u32 row = 0; row < rows; ++row)
      for (u32 i = 0; i < output.channels; ++i)
        to[row * output.channels + i] = has_biases ? broadcast(all[biases + i]) : Lanes{};
    add_weighted_inputs(sizes, all + weights, input.values.row(begin * input.width), rows, to);
    if (is_rectified)
      for (u32 i = 0; i < rows * output.channels; ++i) to[i] = max_of(to[i], Lanes{});
  }

  void backpropagate(const float* all, u32 begin, float* gradients) override {
    const u32 rows = output.width * kSliceLength, count = rows * output.channels;
    Lanes* const from = output.gradients.row(0);
    if (is_rectified) {
      const Lanes* const results = output.values.row(begin * output.width);
      for (u32 i = 0; i < count; ++i) from[i] = results[i] > 0 ? from[i] : Lanes{};
    }
    if (has_biases)
      for (u32 i = 0; i < output.channels; ++i) {
        Lanes sum = {};
        for (u32 row = 0; row < rows; ++row) sum += from[row * output.channels + i];
        gradients[biases + i] += total(sum);
      }
    add_weight_gradients(sizes, input.values.row(begin * input.width), from, rows, gradients + weights);
    add_input_gradients(sizes, all + weights, from, rows, input.gradients.row(0));
  }

  Signal &input, &output;
  WeightDimensions sizes;
  bool is_rectified;
  u32 weights;
  bool has_biases;
  u32 biases;
};

struct AverageLayer : Layer {
  AverageLayer(Signal& input, Signal& output)
      : input(input), output(output), count(input.width / output.width) {}
  void run(const float*, u32 begin) override {
    const Lanes* from = input.values.row(begin * input.width);
    Lanes* to = output.values.row(begin * output.width);
    for (u32 row = 0; row < output.width * kSliceLength; ++row, from += count * input.channels)
      for (u32 i = 0; i < input.channels; ++i) {
        Lanes sum = {};
        for (u32 j = 0; j < count; ++j) sum += from[j * input.channels + i];
        *to++ = sum / static_cast<float>(count);
      }
  }
  void backpropagate(const float*, u32, float*) override {
    for (u32 row = 0; row < input.width * kSliceLength; ++row)
      for (u32 i = 0; i < input.channels; ++i)
        input.gradients.row(row)[i] += output.gradients.row(row / count)[i] / static_cast<float>(count);
  }
  Signal &input, &output;
  u32 count;
};

// Adds an earlier value.
struct AdditionLayer : Layer {
  AdditionLayer(Signal& input, Signal& earlier, u32 delay, Signal& output)
      : input(input), earlier(earlier), delay(delay), output(output) {}
  u32 count() const { return output.channels * output.width * kSliceLength; }
  void run(const float*, u32 begin) override {
    const u32 row = begin * output.width;
    const Lanes *const a = input.values.row(row), *const b = earlier.values.row(s64{row} - delay);
    Lanes* const to = output.values.row(row);
    for (u32 i = 0; i < count(); ++i) to[i] = max_of(a[i] + b[i], Lanes{});
  }
  void backpropagate(const float*, u32 begin, float*) override {
    const Lanes* const results = output.values.row(begin * output.width);
    Lanes* const from = output.gradients.row(0);
    Lanes *const a = input.gradients.row(0), *const b = earlier.gradients.row(0);
    for (u32 i = 0; i < count(); ++i) {
      from[i] = results[i] > 0 ? from[i] : Lanes{};
      a[i] += from[i];
    }
    const Lanes* const later = output.gradients.row(delay);
    for (u32 i = 0; i < count(); ++i) b[i] += later[i];
  }
  Signal &input, &earlier;
  u32 delay;
  Signal& output;
};

struct Normalisation : Layer {
  Normalisation(Signal& input, Signal& output, u32 parameters)
      : input(input), output(output), parameters(parameters) {}
  void run(const float* all, u32 begin) override {
    const Lanes* from = input.values.row(begin * input.width);
    Lanes* to = output.values.row(begin * output.width);
    for (u32 row = 0; row < input.width * kSliceLength; ++row)
      for (u32 i = 0; i < input.channels; ++i) {
        const auto& [scale, bias, mean, deviation] = coefficients(all, i);
        *to++ = bias + scale / deviation * (*from++ - mean);
      }
  }
  void backpropagate(const float* all, u32 begin, float* gradients) override {
    const Lanes *from = output.gradients.row(0), *values = input.values.row(begin * input.width);
    Lanes* to = input.gradients.row(0);
    std::vector<Lanes> scales(input.channels), biases(input.channels);
    for (u32 row = 0; row < input.width * kSliceLength; ++row)
      for (u32 i = 0; i < input.channels; ++i) {
        const auto& [scale, bias, mean, deviation] = coefficients(all, i);
        scales[i] += *from * (*values++ - mean) / deviation;
        biases[i] += *from;
        *to++ += scale / deviation * *from++;
      }
    for (u32 i = 0; i < input.channels; ++i) {
      gradients[parameters + 4 * i] += total(scales[i]);
      gradients[parameters + 4 * i + 1] += total(biases[i]);
    }
  }
  void measure_statistics(float* all, u32 seconds) override {
    const u32 first = kWarmUpSeconds * input.width, rows = seconds * input.width - first;
    const auto mean_of = [&](auto value) {
      float sum = 0;
      for (u32 row = 0; row < rows; ++row) sum += total(value(input.values.row(first + row)));
      return sum / static_cast<float>(rows * kLaneCount);
    };
    for (u32 i = 0; i < input.channels; ++i) {
      float* const values = all + parameters + 4 * i;
      const float mean = values[2] = mean_of([&](const Lanes* row) { return row[i]; });
      const float square = mean_of([&](const Lanes* row) { return (row[i] - mean) * (row[i] - mean); });
      values[3] = std::sqrt(square + 1e-5f);
    }
  }
  struct Coefficients {
    float scale, bias, mean, deviation;
  };
  const Coefficients& coefficients(const float* all, u32 channel) const {
    return reinterpret_cast<const Coefficients*>(all + parameters)[channel];
  }
  Signal &input, &output;
  u32 parameters;
};

struct ConcatenationLayer : Layer {
  ConcatenationLayer(Signal& first, Signal& second, Signal& output)
      : first(first), second(second), output(output) {}
  void run(const float*, u32 begin) override {
    for (u32 row = begin; row < begin + kSliceLength; ++row) {
      Lanes* const to = std::copy_n(first.values.row(row), first.channels, output.values.row(row));
      std::copy_n(second.values.row(row), second.channels, to);
    }
  }
  void backpropagate(const float*, u32, float*) override {
    for (u32 row = 0; row < kSliceLength; ++row) {
      const Lanes* from = output.gradients.row(row);
      for (u32 i = 0; i < first.channels; ++i) first.gradients.row(row)[i] += *from++;
      for (u32 i = 0; i < second.channels; ++i) second.gradients.row(row)[i] += *from++;
    }
  }
  Signal &first, &second, &output;
};

// A recurrent layer, which begins after the warm-up.
struct RecurrentLayer : Layer {
  RecurrentLayer(Signal& input, Signal& output, Signal& gates, Signal& cells, u32 weights, u32 parameters)
      : count(output.channels),
        output(output),
        gates(gates),
        cells(cells),
        input_side(input, gates, 1, false, weights, &parameters),
        hidden_weights(weights + 4 * count * input.channels) {}

  void run(const float* all, u32 begin) override {
    if (begin < kWarmUpSeconds) return;
    input_side.run(all, begin);
    for (u32 second = begin; second < begin + kSliceLength; ++second) {
      Lanes* const now = gates.values.row(second);
      add_weighted_inputs({4 * count, count, 1}, all + hidden_weights, output.values.row(s64{second} - 1), 1,
                          now);
      for (u32 i = 0; i < count; ++i) {
        for (u32 gate = 0; gate < 3; ++gate) now[gate * count + i] = sigmoid(now[gate * count + i]);
        now[3 * count + i] = hyperbolic_tangent(now[3 * count + i]);
        const auto [in, keep, out, candidate] = gates_of(now, i);
        const Lanes cell = keep * cells.values.row(s64{second} - 1)[i] + in * candidate;
        cells.values.row(second)[i] = cell;
        output.values.row(second)[i] = out * hyperbolic_tangent(cell);
      }
    }
  }

  void backpropagate(const float* all, u32 begin, float* gradients) override {
    if (begin < kWarmUpSeconds) return;
    for (s64 row = kSliceLength - 1; row >= 0; --row) {
      Lanes* const to = gates.gradients.row(row);
      for (u32 i = 0; i < count; ++i) {
        const auto [in, keep, out, candidate] = gates_of(gates.values.row(begin + row), i);
        const Lanes value = hyperbolic_tangent(cells.values.row(begin + row)[i]);
        const Lanes gradient = output.gradients.row(row)[i];
        const Lanes cell = cells.gradients.row(row)[i] + gradient * out * (1 - value * value);
        to[i] = cell * candidate * in * (1 - in);
        to[count + i] = cell * cells.values.row(begin + row - 1)[i] * keep * (1 - keep);
        to[2 * count + i] = gradient * value * out * (1 - out);
        to[3 * count + i] = cell * in * (1 - candidate * candidate);
        cells.gradients.row(row - 1)[i] += cell * keep;
      }
      add_input_gradients({4 * count, count, 1}, all + hidden_weights, to, 1, output.gradients.row(row - 1));
    }
    add_weight_gradients({4 * count, count, 1}, output.values.row(s64{begin} - 1), gates.gradients.row(0),
                         kSliceLength, gradients + hidden_weights);
    input_side.backpropagate(all, begin, gradients);
  }

  struct Gates {
    Lanes in, keep, out, candidate;
  };
  Gates gates_of(const Lanes* row, u32 i) const {
    return {row[i], row[count + i], row[2 * count + i], row[3 * count + i]};
  }

  u32 count;
  Signal &output, &gates, &cells;
  Convolution input_side;
  u32 hidden_weights;
};

// The additional layer: weights and biases
constexpr u32 kMotionFeatureBlob = 89, kStepInputCount = kBlobs[kMotionFeatureBlob].channels;
}  // namespace

Weights::Weights() : values_(steps() + (kStepInputCount + 1) * kHeartRateCount) {}
u32 Weights::parameters() { return kTotalCounts.weights; }
u32 Weights::steps() { return kTotalCounts.weights + kTotalCounts.parameters; }

HeartRateNetwork::HeartRateNetwork(u32 seconds) {
  const auto add_signal = [&](u32 channels, u32 width) {
    signals_.push_back(std::make_unique<Signal>(channels, width, seconds));
    return signals_.back().get();
  };
  // The graph continues the series of the last second. It therefore puts stored values before the new ones, and adds
  // these to earlier ones. Here, these blobs are the same signal.
  struct {
    Signal* signal;
    u32 delay;
  } blobs[kBlobCount] = {};
  light_ = blobs[0].signal = add_signal(kBlobs[0].channels, kInputRows);
  motion_ = blobs[62].signal = add_signal(kBlobs[62].channels, kInputRows);

  u32 weights = 0, parameters = Weights::parameters();
  for (const Step& step : kNetworkSteps) {
    const auto [from, second, third] = step.bottoms.numbers;
    const u32 to = step.tops.numbers[0];
    const auto output = [&] { return blobs[to].signal = add_signal(kBlobs[to].channels, kBlobs[to].width); };
    const auto add = [&](Layer* layer) { layers_.emplace_back(layer); };
    Signal* const input = blobs[from].signal;
    switch (step.kind) {
      case Step::kPermute: blobs[to] = blobs[from]; break;
      case Step::kConcatenate: blobs[to] = blobs[second]; break;
      case Step::kKeepLastSamples: break;
      case Step::kCrop: blobs[to] = {input, 2}; break;
      case Step::kConvolve:
        add(new Convolution(*input, *output(), step.kernel, step.options & kRectified, weights,
                            step.options & kBiased ? &parameters : nullptr));
        break;
      case Step::kDense: add(new Convolution(*input, *output(), 1, false, weights, nullptr)); break;
      case Step::kAverage: add(new AverageLayer(*input, *output())); break;
      case Step::kAdd:
        add(new AdditionLayer(*input, *blobs[second].signal, blobs[second].delay, *output()));
        break;
      case Step::kNormalise: add(new Normalisation(*input, *output(), parameters)); break;
      case Step::kConcatenateChannels:
        add(new ConcatenationLayer(*input, *blobs[second].signal, *output()));
        break;
      case Step::kRecur: {
        const u32 cells = kBlobs[to].channels;
        add(new RecurrentLayer(*input, *output(), *add_signal(4 * cells, 1), *add_signal(cells, 1), weights,
                               parameters));
        break;
      }
      case Step::kSoftmax: heart_rates_ = input; break;
    }
    const WeightCounts used = count_weights(step);
    weights += used.weights;
    parameters += used.parameters;
  }
  steps_ = add_signal(kHeartRateCount, 1);
  const u32 biases = Weights::steps() + kStepInputCount * kHeartRateCount;
  layers_.emplace_back(
      new Convolution(*blobs[kMotionFeatureBlob].signal, *steps_, 1, false, Weights::steps(), &biases));
}
HeartRateNetwork::~HeartRateNetwork() = default;

SignalRows& HeartRateNetwork::light() { return light_->values; }
SignalRows& HeartRateNetwork::motion() { return motion_->values; }

void HeartRateNetwork::run(const Weights& weights, u32 seconds) {
  for (u32 begin = 0; begin < seconds; begin += kSliceLength)
    for (const auto& layer : layers_) layer->run(weights.begin(), begin);
}
const Lanes* HeartRateNetwork::heart_rates(u32 second) const { return heart_rates_->values.row(second); }
const Lanes* HeartRateNetwork::steps(u32 second) const { return steps_->values.row(second); }

void HeartRateNetwork::begin_time_slice(bool is_last) {
  for (const auto& signal : signals_) signal->begin_time_slice(is_last);
}
Lanes* HeartRateNetwork::heart_rate_gradients(u32 second) { return heart_rates_->gradients.row(second); }
Lanes* HeartRateNetwork::step_gradients(u32 second) { return steps_->gradients.row(second); }

void HeartRateNetwork::backpropagate(const Weights& weights, u32 begin, Weights& gradients) {
  for (auto layer = layers_.rbegin(); layer != layers_.rend(); ++layer)
    (*layer)->backpropagate(weights.begin(), begin, gradients.begin());
}

void HeartRateNetwork::compute_normalisation(Weights& weights, u32 seconds) {
  for (const auto& layer : layers_) {
    layer->measure_statistics(weights.begin(), seconds);
    for (u32 begin = 0; begin < seconds; begin += kSliceLength) layer->run(weights.begin(), begin);
  }
}
