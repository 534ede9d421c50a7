// The heart-rate network as tables: the dimensions and buffers of its blobs, and the inputs and outputs of each layer.
//
// The inputs are two series of 32 samples: light (blob 0) and acceleration (blob 62). Each series passes through
// convolutions that continue where the previous run ended: the network stores the end of each convolution's input, and
// puts it before the input of the next run instead of padding. Three recurrent layers combine the results over time,
// and the output contains the probability of each heart rate (blob 143).
#pragma once
#include <algorithm>
#include <array>
#include <initializer_list>

#include "common/types.h"

namespace heart_rate_network {

// The layers in the order of their execution. All sizes follow from the blobs.
struct Step {
  enum Kind : u8 {
    kPermute,
    kConcatenate,
    kKeepLastSamples,
    kConvolve,
    kAverage,
    kCrop,
    kAdd,
    kNormalise,
    kConcatenateChannels,
    kRecur,
    kDense,
    kSoftmax,
  };
  struct BlobNumbers {
    constexpr BlobNumbers(std::initializer_list<u8> list) : count(static_cast<u8>(list.size())) {
      std::copy(list.begin(), list.end(), numbers.begin());
    }
    u8 count;
    std::array<u8, 3> numbers{};
  };

  Kind kind;
  BlobNumbers bottoms, tops;
  u8 kernel = 0, options = 0;
};
enum ConvolutionOption : u8 { kRectified = 1, kBiased = 2 };

struct BlobLayout {
  u8 width, channels, buffer;
  u8 steps = 1;
};

using BlobNumbers = Step::BlobNumbers;
constexpr Step permute(BlobNumbers from, BlobNumbers to) { return {Step::kPermute, from, to}; }
constexpr Step concatenate(BlobNumbers from, BlobNumbers to) { return {Step::kConcatenate, from, to}; }
constexpr Step keep_last_samples(BlobNumbers from, BlobNumbers to) {
  return {Step::kKeepLastSamples, from, to};
}
constexpr Step convolve(u8 kernel, u8 options, BlobNumbers from, BlobNumbers to) {
  return {Step::kConvolve, from, to, kernel, options};
}
constexpr Step average(u8 kernel, BlobNumbers from, BlobNumbers to) {
  return {Step::kAverage, from, to, kernel};
}
constexpr Step crop(BlobNumbers from, BlobNumbers to) { return {Step::kCrop, from, to}; }
constexpr Step add(BlobNumbers from, BlobNumbers to) { return {Step::kAdd, from, to}; }
constexpr Step normalise(BlobNumbers from, BlobNumbers to) { return {Step::kNormalise, from, to}; }
constexpr Step concatenate_channels(BlobNumbers from, BlobNumbers to) {
  return {Step::kConcatenateChannels, from, to};
}
constexpr Step recur(BlobNumbers from, BlobNumbers to) { return {Step::kRecur, from, to}; }
constexpr Step dense(BlobNumbers from, BlobNumbers to) { return {Step::kDense, from, to}; }
constexpr Step softmax(BlobNumbers from, BlobNumbers to) { return {Step::kSoftmax, from, to}; }

// Sizes, in bytes, of the buffers that several blobs use one after the other. Recurrent layers use the space behind
// their output as working memory. The further buffers, from kFirstStateBuffer on, belong to a single blob each. These
// blobs store the last input values of a convolution, since its next run begins with them.
constexpr u32 kFirstStateBuffer = 10;
constexpr std::array<u16, kFirstStateBuffer> kSharedBufferSizes{3072, 2560, 640, 2944, 256,
                                                                256,  256,  256, 128,  128};

// The dimensions and buffers of all blobs. The comment behind each row contains the numbers of its blobs.
// clang-format off
constexpr BlobLayout kBlobs[] = {
    {1, 2, 0, 32}, {32, 2, 1}, {34, 2, 0}, {32, 20, 1}, {34, 20, 0}, {32, 20, 1}, {34, 20, 0}, {32, 20, 1},  // 0-7
    {34, 20, 0}, {32, 20, 1}, {8, 20, 0}, {10, 20, 1}, {8, 20, 2}, {10, 20, 1}, {12, 20, 1}, {8, 20, 2},  // 8-15
    {8, 20, 0}, {8, 20, 1}, {10, 20, 0}, {8, 20, 2}, {10, 20, 0}, {12, 20, 0}, {8, 20, 2}, {8, 20, 1},  // 16-23
    {8, 20, 0}, {4, 20, 1}, {6, 20, 0}, {4, 20, 2}, {6, 20, 0}, {8, 20, 0}, {4, 20, 2}, {4, 20, 1},  // 24-31
    {4, 20, 0}, {6, 20, 1}, {4, 20, 2}, {6, 20, 1}, {8, 20, 1}, {4, 20, 2}, {4, 20, 0}, {4, 20, 1},  // 32-39
    {2, 20, 0}, {4, 20, 1}, {2, 20, 2}, {4, 20, 1}, {6, 20, 1}, {2, 20, 2}, {2, 20, 0}, {2, 20, 1},  // 40-47
    {4, 20, 0}, {2, 20, 2}, {4, 20, 0}, {6, 20, 0}, {2, 20, 2}, {2, 20, 1}, {2, 20, 0}, {1, 20, 1},  // 48-55
    {3, 20, 0}, {1, 20, 2}, {3, 20, 0}, {5, 20, 0}, {1, 20, 2}, {1, 20, 1}, {1, 3, 3, 32}, {32, 3, 1},  // 56-63
    {40, 3, 3}, {32, 18, 1}, {1, 20, 0}, {3, 20, 1}, {8, 18, 3}, {16, 18, 1}, {8, 16, 3}, {4, 16, 1},  // 64-71
    {12, 16, 3}, {1, 20, 2}, {3, 20, 3}, {4, 14, 1}, {5, 20, 1}, {1, 20, 2}, {1, 20, 1}, {2, 14, 3},  // 72-79
    {10, 14, 1}, {1, 20, 0}, {1, 20, 2}, {1, 20, 1}, {2, 12, 3}, {1, 12, 1}, {9, 12, 3}, {1, 10, 1},  // 80-87
    {1, 20, 0}, {1, 10, 3}, {1, 30, 1}, {1, 30, 0}, {1, 62, 4}, {1, 62, 5}, {1, 62, 3}, {1, 51, 6},  // 88-95
    {1, 51, 7}, {1, 51, 0}, {1, 24, 8}, {1, 24, 9}, {1, 24, 3}, {1, 16, 0}, {1, 16, 3}, {1, 163, 0},  // 96-103
    {2, 2, 10}, {2, 20, 11}, {2, 20, 12}, {2, 20, 13}, {2, 20, 14}, {2, 20, 15}, {4, 20, 16}, {2, 20, 17},  // 104-111
    {2, 20, 18}, {4, 20, 19}, {2, 20, 20}, {2, 20, 21}, {4, 20, 22}, {2, 20, 23}, {2, 20, 24}, {4, 20, 25},  // 112-119
    {2, 20, 26}, {2, 20, 27}, {4, 20, 28}, {2, 20, 29}, {2, 20, 30}, {4, 20, 31}, {2, 20, 32}, {2, 20, 33},  // 120-127
    {4, 20, 34}, {8, 3, 35}, {2, 20, 36}, {8, 18, 37}, {8, 16, 38}, {2, 20, 39}, {4, 20, 40}, {8, 14, 41},  // 128-135
    {8, 12, 42}, {1, 62, 1}, {1, 62, 2}, {1, 51, 4}, {1, 51, 5}, {1, 24, 6}, {1, 24, 7}, {1, 163, 3},  // 136-143
};

constexpr Step kNetworkSteps[] = {
    permute({0}, {1}),
    concatenate({104, 1}, {2}), keep_last_samples({2}, {104}), convolve(3, kRectified | kBiased, {2}, {3}),
    concatenate({105, 3}, {4}), keep_last_samples({4}, {105}), convolve(3, kRectified | kBiased, {4}, {5}),
    concatenate({106, 5}, {6}), keep_last_samples({6}, {106}), convolve(3, kRectified | kBiased, {6}, {7}),
    concatenate({107, 7}, {8}), keep_last_samples({8}, {107}), convolve(3, kRectified | kBiased, {8}, {9}),
    average(4, {9}, {10}),
    concatenate({108, 10}, {11}), keep_last_samples({11}, {108}), convolve(3, kRectified | kBiased, {11}, {12}),
    concatenate({109, 12}, {13}), keep_last_samples({13}, {109}), convolve(3, kBiased, {13}, {15}),
    concatenate({110, 10}, {14}), keep_last_samples({14}, {110}), crop({14}, {16}), add({15, 16}, {17}),
    concatenate({111, 17}, {18}), keep_last_samples({18}, {111}), convolve(3, kRectified | kBiased, {18}, {19}),
    concatenate({112, 19}, {20}), keep_last_samples({20}, {112}), convolve(3, kBiased, {20}, {22}),
    concatenate({113, 17}, {21}), keep_last_samples({21}, {113}), crop({21}, {23}), add({22, 23}, {24}),
    average(2, {24}, {25}),
    concatenate({114, 25}, {26}), keep_last_samples({26}, {114}), convolve(3, kRectified | kBiased, {26}, {27}),
    concatenate({115, 27}, {28}), keep_last_samples({28}, {115}), convolve(3, kBiased, {28}, {30}),
    concatenate({116, 25}, {29}), keep_last_samples({29}, {116}), crop({29}, {31}), add({30, 31}, {32}),
    concatenate({117, 32}, {33}), keep_last_samples({33}, {117}), convolve(3, kRectified | kBiased, {33}, {34}),
    concatenate({118, 34}, {35}), keep_last_samples({35}, {118}), convolve(3, kBiased, {35}, {37}),
    concatenate({119, 32}, {36}), keep_last_samples({36}, {119}), crop({36}, {38}), add({37, 38}, {39}),
    average(2, {39}, {40}),
    concatenate({120, 40}, {41}), keep_last_samples({41}, {120}), convolve(3, kRectified | kBiased, {41}, {42}),
    concatenate({121, 42}, {43}), keep_last_samples({43}, {121}), convolve(3, kBiased, {43}, {45}),
    concatenate({122, 40}, {44}), keep_last_samples({44}, {122}), crop({44}, {46}), add({45, 46}, {47}),
    concatenate({123, 47}, {48}), keep_last_samples({48}, {123}), convolve(3, kRectified | kBiased, {48}, {49}),
    concatenate({124, 49}, {50}), keep_last_samples({50}, {124}), convolve(3, kBiased, {50}, {52}),
    concatenate({125, 47}, {51}), keep_last_samples({51}, {125}), crop({51}, {53}), add({52, 53}, {54}),
    average(2, {54}, {55}),
    concatenate({126, 55}, {56}), keep_last_samples({56}, {126}), convolve(3, kRectified | kBiased, {56}, {57}),
    concatenate({127, 57}, {58}), keep_last_samples({58}, {127}), convolve(3, kBiased, {58}, {60}),
    concatenate({128, 55}, {59}), keep_last_samples({59}, {128}), crop({59}, {61}), add({60, 61}, {66}),
    permute({62}, {63}),
    concatenate({129, 63}, {64}), keep_last_samples({64}, {129}), convolve(9, kRectified | kBiased, {64}, {65}),
    average(4, {65}, {68}),
    concatenate({130, 66}, {67}), keep_last_samples({67}, {130}), convolve(3, kRectified | kBiased, {67}, {73}),
    concatenate({131, 68}, {69}), keep_last_samples({69}, {131}), convolve(9, kRectified, {69}, {70}),
    average(2, {70}, {71}),
    concatenate({132, 71}, {72}), keep_last_samples({72}, {132}), convolve(9, kRectified, {72}, {75}),
    concatenate({133, 73}, {74}), keep_last_samples({74}, {133}), convolve(3, 0, {74}, {77}),
    average(2, {75}, {79}),
    concatenate({134, 66}, {76}), keep_last_samples({76}, {134}), crop({76}, {81}), permute({77}, {78}),
    normalise({78}, {82}),
    concatenate({135, 79}, {80}), keep_last_samples({80}, {135}), convolve(9, kRectified, {80}, {84}),
    permute({81}, {83}),
    add({82, 83}, {88}),
    average(2, {84}, {85}),
    concatenate({136, 85}, {86}), keep_last_samples({86}, {136}), convolve(9, kRectified, {86}, {87}),
    permute({87}, {89}),
    concatenate_channels({88, 89}, {90}),
    normalise({90}, {91}),
    recur({91, 92, 93}, {94, 137, 138}),
    recur({94, 95, 96}, {97, 139, 140}),
    recur({97, 98, 99}, {100, 141, 142}),
    dense({100}, {101}),
    normalise({101}, {102}),
    dense({102}, {103}),
    softmax({103}, {143}),
};
// clang-format on

constexpr u32 kBlobCount = std::size(kBlobs), kNetworkStepCount = std::size(kNetworkSteps);

// The number of values that a layer takes from the tables of heart_rate_weights.h.
struct WeightCounts {
  u32 weights = 0, parameters = 0;
};
constexpr WeightCounts count_weights(const Step& step) {
  const BlobLayout &from = kBlobs[step.bottoms.numbers[0]], &to = kBlobs[step.tops.numbers[0]];
  const u32 in = from.channels, out = to.channels;
  switch (step.kind) {
    case Step::kConvolve: return {out * in * step.kernel, step.options & kBiased ? out : 0};
    case Step::kNormalise: return {0, 4 * out};
    case Step::kRecur: return {4 * out * (in + out), 4 * out};
    case Step::kDense: return {out * in, 0};
    default: return {};
  }
}
constexpr WeightCounts kTotalCounts = [] {
  WeightCounts sum;
  for (const Step& step : kNetworkSteps) {
    sum.weights += count_weights(step).weights;
    sum.parameters += count_weights(step).parameters;
  }
  return sum;
}();

}  // namespace heart_rate_network
