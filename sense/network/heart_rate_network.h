// The network that determines the heart rate from light and movement. heart_rate_graph.h describes its structure.
//
// The network stores the states of its convolutions itself. The caller manages the states of the recurrent layers:
// before each run they must be copied to the blobs from kRecurrentStates on, and after the run the new states are in
// those from kNewRecurrentStates on. Write all inputs before each run, and read all new states before writing any of
// them back.
#pragma once
#include <span>

#include "sense/network/heart_rate_graph.h"
#include "sense/network/layer.h"

// Indices of the blobs that the caller may access.
enum nn_named_blob : u32 {
  kLightInput = 0,              // 32 samples of 2 channels
  kFirstConvolutionStates = 1,  // 25 blobs with the states of the light's first convolutions
  kMotionInput = 26,            // 32 samples of 3 axes
  kLastConvolutionStates = 27,  // 8 blobs: the light's last convolutions, and those of the motion
  kRecurrentStates = 35,        // hidden and cell state of three layers
  kAllConvolutionStates = 41,
  kNewRecurrentStates = 74,
  kHeartRateProbabilities = 80,  // probability of each rate from kLowestHeartRate on
  kNamedBlobCount
};
constexpr u32 kRecurrentStateCount = 6, kLowestHeartRate = 30, kHeartRateCount = 163;

struct nn_network;

// `memory` has nn_network_size() bytes; null: allocates it from the heap.
nn_network* nn_instance_create(void* memory);
nn_network* nn_instance_get();
void nn_instance_destroy();  // does not free memory that the caller has provided

nn_network* nn_network_build(void* memory);
u64 nn_network_size();
void nn_layers_run(nn_network* network);

std::span<float> nn_blob_by_index(const nn_network* network, u32 index);  // empty if there is no such blob
float* nn_blob_data(const nn_network* network, u32 index);
u32 nn_blob_size(const nn_network* network, u32 index);  // in bytes
