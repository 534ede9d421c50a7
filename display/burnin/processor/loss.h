// What a subpixel's history has cost it, and what makes up for it.
#pragma once
#include "display/burnin/parameters.h"

constexpr u32 kHighestLoss = 4000;  // in hundredths of a per cent

enum class BicLossModel { own, common };  // the colour's, or that for all

u32 bic_loss(const BicParams& params, u32 history, u32 channel, BicLossModel model = BicLossModel::own);

float bic_gain(const BicParams& params, u32 history, u32 channel);  // beyond 1
u32 bic_gain_sample(const BicParams& params, float gain);           // as compensation maps have it
