// What the scheduler and the host set and read of the heart-rate algorithms that lie in the optical table.
#pragma once
#include "sense/heart_rate/tachogram/tachogram.h"

constexpr TachogramSettings kUsualTachogram{}, kSpotTachogram{1, 200, 0};
extern TachogramSettings tachogram_settings;
void tachogram_configure_params(const TachogramSettings& settings);
u32 tachogram_elapsed();  // in 1/256 seconds; 0: its last frame brought no result

u32 drossel_seconds();  // since the start or the last clearing
void drossel_clear_seconds();
