// The part of the heart-rate algorithms that the scheduler, the host's requests and the optical software use.
#pragma once
#include "sense/heart_rate/tachogram/tachogram.h"

struct optical_alg_desc;
extern optical_alg_desc variance_arbiter, tachogram, drossel, band_pass, heart_rate_scheduler_algorithm;

struct ArbiterResult;
extern ArbiterResult arbiter_result;  // result of `variance_arbiter` for the latest frame

constexpr TachogramSettings kDefaultTachogramSettings{}, kSpotMeasurementTachogramSettings{1, 200, 0};
extern TachogramSettings tachogram_settings;
void tachogram_configure_params(const TachogramSettings& settings);
u32 tachogram_elapsed_time();  // time from the start to the latest frame's result in 1/256 seconds; 0: no result

// Returns the duration of the measurement since the start or the latest drossel_reset_elapsed_seconds().
u32 drossel_elapsed_seconds();
void drossel_reset_elapsed_seconds();
