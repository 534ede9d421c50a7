// Trains the network with simulated people.
#pragma once
#include <functional>

#include "tools/make_heart_rate_weights/wearers.h"

// `report` is called several times, with the share of the training that is done and the present weights. The result
// depends only on the seed.
Weights train(u32 seed, const std::function<void(double done, const Weights&)>& report);
