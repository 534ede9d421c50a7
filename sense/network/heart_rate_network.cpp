#include "sense/network/heart_rate_network.h"

#include <cstdlib>
#include <memory>
#include <new>
#include <utility>

#include "sense/network/convolution.h"
#include "sense/network/dense.h"
#include "sense/network/heart_rate_weights.h"
#include "sense/network/normalisation.h"
#include "sense/network/pooling.h"
#include "sense/network/rearranging.h"
#include "sense/network/recurrent.h"

using namespace heart_rate_network;

namespace {

constexpr u32 size_of_layer(Step::Kind kind) {
  switch (kind) {
    case Step::kPermute: return sizeof(nn_permute);
    case Step::kConcatenate: return sizeof(nn_concatenation);
    case Step::kKeepLastSamples: return sizeof(nn_slice);
    case Step::kConvolve: return sizeof(nn_convolution);
    case Step::kAverage: return sizeof(nn_pooling);
    case Step::kCrop: return sizeof(nn_crop);
    case Step::kAdd: return sizeof(nn_residual_addition);
    case Step::kNormalise: return sizeof(nn_batch_normalization);
    case Step::kConcatenateChannels: return sizeof(nn_channel_concatenation);
    case Step::kRecur: return sizeof(nn_recurrent);
    case Step::kDense: return sizeof(nn_dense);
    case Step::kSoftmax: return sizeof(nn_softmax);
  }
  return 0;
}
constexpr u32 kLayerMemorySize = [] {
  u32 sum = 0;
  for (const Step& step : kNetworkSteps) sum += size_of_layer(step.kind);
  return sum;
}();

constexpr u32 kBufferCount = kFirstStateBuffer + 33;
constexpr std::array<u32, kBufferCount + 1> kBufferOffsets = [] {
  std::array<u32, kBufferCount + 1> offsets{};
  for (u32 i = 0; i < kFirstStateBuffer; ++i) offsets[i + 1] = offsets[i] + kSharedBufferSizes[i];
  for (const BlobLayout& blob : kBlobs) {
    if (blob.buffer >= kFirstStateBuffer)
      offsets[blob.buffer + 1] = offsets[blob.buffer] + (blob.width * blob.channels * 4 + 63) / 64 * 64;
  }
  return offsets;
}();
constexpr u32 kBlobMemorySize = kBufferOffsets.back();
static_assert(kBlobMemorySize == 18816);

constexpr std::array<u8, kNamedBlobCount> kNamedBlobNumbers = [] {
  std::array<u8, kNamedBlobCount> numbers{};
  const auto name = [&](u32 first, u32 count, u8 blob) {
    for (u32 i = 0; i < count; ++i) numbers[first + i] = static_cast<u8>(blob + i);
  };
  name(kLightInput, 1, 0);
  name(kFirstConvolutionStates, 25, 104);
  name(kMotionInput, 1, 62);
  name(kLastConvolutionStates, 8, 129);
  for (u32 i = 0; i < 3; ++i) name(kRecurrentStates + 2 * i, 2, static_cast<u8>(92 + 3 * i));
  name(kAllConvolutionStates, 33, 104);
  name(kNewRecurrentStates, kRecurrentStateCount, 137);
  name(kHeartRateProbabilities, 1, 143);
  return numbers;
}();

nn_network* current;
}  // namespace

struct nn_network {
  alignas(16) u8 data_area[kBlobMemorySize];
  alignas(16) u8 layer_memory[kLayerMemorySize];
  std::array<nn_layer*, kNetworkStepCount> layers;
  std::array<nn_blob, kBlobCount> blobs;
  std::array<nn_blob_list, kNetworkStepCount> tops, bottoms;
};

namespace {
// Creates the layers one after the other and assigns the weights in order.
class NetworkBuilder {
 public:
  explicit NetworkBuilder(nn_network& network) : network_(network), free_memory_(network.layer_memory) {}

  void build_blobs() {
    for (u32 i = 0; i < kBlobCount; ++i) {
      const auto& [width, channels, buffer, steps] = kBlobs[i];
      float* const data = reinterpret_cast<float*>(network_.data_area + kBufferOffsets[buffer]);
      nn_blob_clear(&network_.blobs[i]);
      nn_blob_set(&network_.blobs[i], width, 1, channels, 1, steps, data);
    }
  }
  void build_layers() {
    for (u32 i = 0; i < kNetworkStepCount; ++i) {
      network_.tops[i] = list(kNetworkSteps[i].tops);
      network_.bottoms[i] = list(kNetworkSteps[i].bottoms);
      network_.layers[i] = layer(kNetworkSteps[i], network_.tops[i][0], network_.bottoms[i][0]);
    }
  }

 private:
  nn_blob_list list(const BlobNumbers& blobs) const {
    nn_blob_list result{{}, blobs.count};
    for (u32 i = 0; i < blobs.count; ++i) result.blobs[i] = &network_.blobs[blobs.numbers[i]];
    return result;
  }

  template <typename Layer, typename... Arguments>
  Layer* create(const Arguments&... arguments) {
    Layer* const layer = new (free_memory_) Layer(arguments...);
    free_memory_ += sizeof(Layer);
    return layer;
  }
  nn_view<half> next_weights(u32 count) { return {std::exchange(weights_, weights_ + count), count}; }
  nn_view<float> next_parameters(u32 count) {
    return {std::exchange(parameters_, parameters_ + count), count};
  }

  nn_layer* layer(const Step& step, const nn_blob& output, const nn_blob& input) {
    switch (step.kind) {
      case Step::kPermute:
        return create<nn_permute>(std::array<s32, 5>{kSequence, kHeight, kChannels, kBatch, kWidth});
      case Step::kConcatenate: return create<nn_concatenation>(kWidth);
      case Step::kKeepLastSamples: return create<nn_slice>(kWidth, -static_cast<s32>(output.width));
      case Step::kConvolve: return convolution(step);
      case Step::kAverage: return average(step.kernel);
      case Step::kCrop: return create<nn_crop>(2);
      case Step::kAdd: return create<nn_residual_addition>();
      case Step::kNormalise: return normalisation(output.channels);
      case Step::kConcatenateChannels: return create<nn_channel_concatenation>();
      case Step::kRecur: return recurrent(output.channels, input.channels);
      case Step::kDense: return dense(output.channels, input.channels);
      case Step::kSoftmax: return create<nn_softmax>();
    }
    return nullptr;
  }

  nn_layer* convolution(const Step& step) {
    auto* const layer =
        create<nn_convolution>(nn_convolution_parameters{.relu = (step.options & kRectified) != 0,
                                                         .kernel_w = step.kernel,
                                                         .kernel_h = 1,
                                                         .padding = {.pad_mode = nn_padding::none}});
    const auto [weights, parameters] = count_weights(step);
    layer->weights_f16 = next_weights(weights);
    if (parameters) layer->bias = next_parameters(parameters);
    return layer;
  }
  nn_layer* average(u32 kernel) {
    return create<nn_pooling>(nn_pooling_parameters{.kernel_w = kernel,
                                                    .kernel_h = 1,
                                                    .stride_w = kernel,
                                                    .exclude_pad = true,
                                                    .padding = {.pad_mode = nn_padding::none}});
  }
  nn_layer* normalisation(u32 channels) {
    using Coefficients = nn_batch_normalization::Coefficients;
    auto* const layer = create<nn_batch_normalization>(channels);
    layer->batchnorm_coefs = {reinterpret_cast<const Coefficients*>(next_parameters(4 * channels).data),
                              channels};
    return layer;
  }
  nn_layer* recurrent(u32 hidden, u32 inputs) {
    auto* const layer = create<nn_recurrent>(
        nn_recurrent_parameters{.hidden = hidden, .input_size = inputs, .stack_count = 1, .all_steps = true});
    layer->input_side[nn_recurrent::forward].weights_f16 = next_weights(4 * hidden * inputs);
    layer->input_side[nn_recurrent::forward].bias = next_parameters(4 * hidden);
    layer->hidden_side[nn_recurrent::forward].weights_f16 = next_weights(4 * hidden * hidden);
    return layer;
  }
  nn_layer* dense(u32 outputs, u32 inputs) {
    auto* const layer = create<nn_dense>(
        nn_dense_parameters{.out_features = outputs, .in_features = inputs, .has_bias = false});
    layer->weights_f16 = next_weights(outputs * inputs);
    return layer;
  }

  nn_network& network_;
  u8* free_memory_;
  const half* weights_ = kHeartRateWeights.weights;
  const float* parameters_ = kHeartRateWeights.parameters;
};
}  // namespace

u64 nn_network_size() { return sizeof(nn_network); }

nn_network* nn_network_build(void* memory) {
  nn_network* const network = static_cast<nn_network*>(memory);
  NetworkBuilder builder(*network);
  builder.build_blobs();
  builder.build_layers();
  return network;
}

nn_network* nn_instance_create(void* memory) {
  if (!memory) memory = std::malloc(sizeof(nn_network));
  if (!memory) return nullptr;
  current = nn_network_build(memory);
  return current;
}

nn_network* nn_instance_get() { return current; }

void nn_instance_destroy() {
  for (u32 i = 0; i < kNetworkStepCount; ++i)
    if (kNetworkSteps[i].kind == Step::kRecur)
      std::destroy_at(static_cast<nn_recurrent*>(current->layers[i]));
}

void nn_layers_run(nn_network* network) {
  for (u32 i = 0; i < kNetworkStepCount; ++i) {
    u64 context = 0;
    network->layers[i]->run(&context, network->tops[i], network->bottoms[i]);
  }
}

std::span<float> nn_blob_by_index(const nn_network* network, u32 index) {
  if (index >= kNamedBlobCount) return {};
  const nn_blob& blob = network->blobs[kNamedBlobNumbers[index]];
  return {blob.data, nn_blob_count(&blob)};
}
float* nn_blob_data(const nn_network* network, u32 index) { return nn_blob_by_index(network, index).data(); }
u32 nn_blob_size(const nn_network* network, u32 index) {
  return static_cast<u32>(nn_blob_by_index(network, index).size_bytes());
}
