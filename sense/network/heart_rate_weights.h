// The weights of the heart-rate network, for each layer in order; see heart_rate_graph.h.
//
// The weights of a convolution are [output][input][tap], those of a dense layer [output][input]. A recurrent layer has
// weights for its input and then for its hidden state, each with rows for the input gate, the forget gate, the output
// gate and the candidates. Parameters are the biases, and four values for each normalised channel.
#pragma once
#include "sense/network/heart_rate_graph.h"
#include "sense/network/vectors.h"

struct HeartRateWeights {
  half weights[heart_rate_network::kTotalCounts.weights];
  float parameters[heart_rate_network::kTotalCounts.parameters];
};
extern const HeartRateWeights kHeartRateWeights;
