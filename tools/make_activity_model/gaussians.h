// Calculates the inverse covariance of a class's examples around its prescribed mean.
#pragma once
#include <array>

#include "hub/motion/activity/gaussian_classes.h"
#include "tools/make_activity_model/examples.h"

constexpr u32 kFeatureCount = TrainedActivityModel::kFeatureCount;
using Covariance = std::array<std::array<double, kFeatureCount>, kFeatureCount>;

Covariance inverse_covariance(const std::vector<Example>& examples, u32 of_class);
