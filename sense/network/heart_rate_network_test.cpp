// Compares the complete network, with random weights, with a plain implementation that runs the same steps but does not
// share buffers. This detects errors in the layers, in their construction and in the shared buffers.
#include "sense/network/heart_rate_network.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

#include "sense/network/heart_rate_weights.h"

using namespace heart_rate_network;

namespace {
HeartRateWeights random_weights() {
  std::mt19937 random(1);
  std::uniform_real_distribution<float> about_zero(-0.3f, 0.3f), about_one(0.5f, 1.5f);
  HeartRateWeights made;
  for (half& weight : made.weights) weight = static_cast<half>(about_zero(random));
  for (float& parameter : made.parameters) parameter = about_one(random);
  return made;
}

// A blob: one row of values per channel.
using Rows = std::vector<std::vector<float>>;

class PlainNetwork {
 public:
  PlainNetwork() {
    for (const BlobLayout& place : kBlobs)
      blobs.emplace_back(place.channels, std::vector<float>(place.width));
  }
  void run() {
    weights_ = kHeartRateWeights.weights;
    parameters_ = kHeartRateWeights.parameters;
    for (const Step& step : kNetworkSteps) run(step);
  }
  std::vector<Rows> blobs;

 private:
  void run(const Step& step) {
    const Rows& in = blobs[step.bottoms.numbers[0]];
    const Rows& second = blobs[step.bottoms.numbers[1]];
    Rows& out = blobs[step.tops.numbers[0]];
    const std::size_t width = out[0].size();
    for (std::size_t c = 0; c < out.size(); ++c) {
      std::vector<float>& row = out[c];
      switch (step.kind) {
        case Step::kPermute: row = in[c]; break;
        case Step::kConcatenate:
          row = in[c];
          row.insert(row.end(), second[c].begin(), second[c].end());
          break;
        case Step::kKeepLastSamples: row.assign(in[c].end() - width, in[c].end()); break;
        case Step::kCrop: row.assign(in[c].begin() + 2, in[c].begin() + 2 + width); break;
        case Step::kAverage:
          for (std::size_t x = 0; x < width; ++x) {
            row[x] = 0;
            for (u32 k = 0; k < step.kernel; ++k) row[x] += in[c][x * step.kernel + k];
            row[x] *= 1.f / step.kernel;
          }
          break;
        case Step::kAdd:
          for (std::size_t x = 0; x < width; ++x) row[x] = std::max(in[c][x] + second[c][x], 0.f);
          break;
        case Step::kConvolve: convolve(step, in, c, row); break;
        case Step::kNormalise: {
          const float* const p = parameters_ + 4 * c;
          row[0] = p[1] + p[0] * ((in[c][0] - p[2]) * (1 / p[3]));
          break;
        }
        case Step::kConcatenateChannels: row = c < in.size() ? in[c] : second[c - in.size()]; break;
        case Step::kDense: row[0] = product(weights_ + c * in.size(), in); break;
        case Step::kRecur:
        case Step::kSoftmax: break;
      }
    }
    if (step.kind == Step::kRecur) recur(step);
    if (step.kind == Step::kSoftmax) normalise_channels(in, out);
    weights_ += count_weights(step).weights;
    parameters_ += count_weights(step).parameters;
  }

  void convolve(const Step& step, const Rows& in, std::size_t channel, std::vector<float>& row) const {
    for (std::size_t x = 0; x < row.size(); ++x) {
      float sum = 0;
      const half* weight = weights_ + channel * in.size() * step.kernel;
      for (const std::vector<float>& from : in)
        for (u32 k = 0; k < step.kernel; ++k) sum += static_cast<float>(*weight++) * from[x + k];
      if (step.options & kBiased) sum += parameters_[channel];
      row[x] = step.options & kRectified ? std::max(sum, 0.f) : sum;
    }
  }

  static float product(const half* weights, const Rows& in) {
    float sum = 0;
    for (const auto& channel : in) sum += channel[0] * static_cast<float>(*weights++);
    return sum;
  }

  void recur(const Step& step) {
    const Rows in = blobs[step.bottoms.numbers[0]], hidden = blobs[step.bottoms.numbers[1]],
               cell = blobs[step.bottoms.numbers[2]];
    const std::size_t size = hidden.size();
    for (std::size_t k = 0; k < size; ++k) {
      const auto gate = [&](std::size_t number) {
        const std::size_t row = number * size + k;
        return product(weights_ + row * in.size(), in) + parameters_[row] +
               product(weights_ + 4 * size * in.size() + row * size, hidden);
      };
      const auto sigmoid = [](float x) { return 1 / (1 + std::exp(-x)); };
      const float new_cell = sigmoid(gate(1)) * cell[k][0] + sigmoid(gate(0)) * std::tanh(gate(3));
      blobs[step.tops.numbers[2]][k][0] = new_cell;
      blobs[step.tops.numbers[1]][k][0] = blobs[step.tops.numbers[0]][k][0] =
          std::tanh(new_cell) * sigmoid(gate(2));
    }
  }

  static void normalise_channels(const Rows& in, Rows& out) {
    const float largest = std::max_element(in.begin(), in.end())->front();
    float sum = 0;
    for (const auto& channel : in) sum += std::exp(channel[0] - largest);
    for (std::size_t c = 0; c < in.size(); ++c) out[c][0] = std::exp(in[c][0] - largest) / sum;
  }

  const half* weights_;
  const float* parameters_;
};

struct HeartRateNetwork : ::testing::Test {
  HeartRateNetwork() : memory(nn_network_size()), network(nn_instance_create(memory.data())) {}

  // The samples of all channels are interleaved.
  void write_inputs(PlainNetwork& plain) {
    std::uniform_real_distribution<float> sample(-1, 1);
    for (const auto& [named, blob] : {std::pair{kLightInput, 0}, {kMotionInput, 62}}) {
      const std::span<float> input = nn_blob_by_index(network, named);
      Rows& rows = plain.blobs[blob];
      for (std::size_t i = 0; i < input.size(); ++i) {
        rows[i % rows.size()].resize(32);
        rows[i % rows.size()][i / rows.size()] = input[i] = sample(random);
      }
    }
  }
  void carry_states() {
    std::vector<std::vector<float>> states;
    for (u32 i = 0; i < kRecurrentStateCount; ++i) {
      const auto state = nn_blob_by_index(network, kNewRecurrentStates + i);
      states.emplace_back(state.begin(), state.end());
    }
    for (u32 i = 0; i < kRecurrentStateCount; ++i)
      std::copy(states[i].begin(), states[i].end(), nn_blob_data(network, kRecurrentStates + i));
  }

  std::mt19937 random{2};
  std::vector<u8> memory;
  nn_network* const network;
};
}  // namespace

const HeartRateWeights kHeartRateWeights = random_weights();

TEST_F(HeartRateNetwork, MatchesTheReferenceImplementationOverSeveralRuns) {
  PlainNetwork plain;
  for (u32 run = 0; run < 4; ++run) {
    write_inputs(plain);
    nn_layers_run(network);
    plain.run();
    const std::span<float> shares = nn_blob_by_index(network, kHeartRateProbabilities);
    ASSERT_EQ(shares.size(), kHeartRateCount);
    float sum = 0;
    for (u32 i = 0; i < kHeartRateCount; ++i) {
      EXPECT_FLOAT_EQ(shares[i], plain.blobs[143][i][0]) << run << ' ' << i;
      sum += shares[i];
    }
    EXPECT_NEAR(sum, 1, 1e-5);
    for (u32 i = 0; i < 3; ++i) {
      plain.blobs[92 + 3 * i] = plain.blobs[137 + 2 * i];
      plain.blobs[93 + 3 * i] = plain.blobs[138 + 2 * i];
    }
    carry_states();
  }
}

TEST_F(HeartRateNetwork, ReturnsTheLayersBuffersByIndex) {
  EXPECT_EQ(nn_instance_get(), network);
  constexpr struct {
    u32 index, size;
  } kSizes[] = {{0, 256}, {1, 16},  {7, 320},  {25, 320}, {26, 384}, {27, 96}, {34, 384}, {35, 248},
                {40, 96}, {41, 16}, {73, 384}, {74, 248}, {76, 204}, {79, 96}, {80, 652}, {81, 0}};
  for (const auto& [index, size] : kSizes) EXPECT_EQ(nn_blob_size(network, index), size) << index;
  EXPECT_EQ(nn_blob_data(network, 81), nullptr);
  // Both blobs are the state of the same convolution, once as its input and once as its output, so they share their
  // memory.
  EXPECT_EQ(nn_blob_data(network, 45), nn_blob_data(network, 5));
}
