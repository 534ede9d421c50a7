// The network that tells the heart rate from light and motion, see heart_rate_graph.h for what it consists of.
//
// What convolutions keep between runs is its own. The states of the recurrent layers are the caller's: before each run
// they go into the blobs that begin at kRecurrentStates, after it they are those at kNewRecurrentStates. All inputs have
// to be written before each run, and all new states read before any is written back.
#pragma once
#include <span>

#include "sense/network/heart_rate_graph.h"
#include "sense/network/layer.h"

// Numbers of the blobs that the caller may see.
enum nn_named_blob : u32 {
  kLightInput = 0,              // 32 samples of 2 channels
  kFirstConvolutionStates = 1,  // of the light's branch, 25
  kMotionInput = 26,            // 32 samples of 3 axes
  kMoreConvolutionStates = 27,  // 8
  kRecurrentStates = 35,        // hidden and cell state of three layers
  kConvolutionStatesAgain = 41,
  kNewRecurrentStates = 74,
  kHeartRateShares = 80,  // for each rate from kLowestHeartRate on how likely it is
  kNamedBlobs
};
constexpr u32 kRecurrentStateCount = 6, kLowestHeartRate = 30, kHeartRates = 163;

struct nn_network;

nn_network* nn_instance_create(void* memory);  // of nn_network_size() bytes, from the heap if there is none
nn_network* nn_instance_get();
void nn_instance_destroy();  // the memory stays with whoever gave it

nn_network* nn_network_build(void* memory);
u64 nn_network_size();
void nn_layers_run(nn_network* network);

std::span<float> nn_blob_by_index(const nn_network* network, u32 index);  // empty if there is none
float* nn_blob_data(const nn_network* network, u32 index);
u32 nn_blob_size(const nn_network* network, u32 index);  // bytes
