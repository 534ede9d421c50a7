// What the heart-rate network has learnt: for each layer in turn what it needs, see heart_rate_graph.h.
//
// The weights of a convolution are [output][input][tap], those of a dense layer [output][input]. A recurrent layer has
// them for its input, then for its hidden state, each with rows for the input gate, forgetting, the output gate and the
// candidates. Parameters are the biases, and four numbers for each channel that is normalised.
#pragma once
#include "sense/network/heart_rate_graph.h"
#include "sense/network/vectors.h"

struct HeartRateWeights {
  half weights[heart_rate_network::kAllNeeds.weights];
  float parameters[heart_rate_network::kAllNeeds.parameters];
};
extern const HeartRateWeights kHeartRateWeights;
