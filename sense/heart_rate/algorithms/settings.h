// The heart-rate algorithms for the scheduler, the host and the optical table.
#pragma once
#include "sense/heart_rate/tachogram/tachogram.h"

struct optical_alg_desc;
extern optical_alg_desc variance_arbiter, tachogram, drossel, band_pass, heart_rate_scheduler_algorithm;

struct ArbiterResult;
extern ArbiterResult arbiter_result;  // result of the last frame

constexpr TachogramSettings kUsualTachogram{}, kSpotTachogram{1, 200, 0};
extern TachogramSettings tachogram_settings;
void tachogram_configure_params(const TachogramSettings& settings);
u32 tachogram_elapsed();  // in 1/256 seconds; 0: the last frame had no result

u32 drossel_seconds();  // since the start or the last reset
void drossel_clear_seconds();
