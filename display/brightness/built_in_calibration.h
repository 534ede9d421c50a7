// The calibration that is used until the host has sent the factory's measurements of the panel.
#pragma once
#include "display/brightness/oled_calibration.h"

constexpr OledCalibration kBuiltInCalibration{
    .max_nits = 65'536'000,
    .mid_nits = 19'345'113,
    .min_nits = 327'680,
    .dbv_min = 77,
    .dbv_max = 851,
    .hardware_dbv_max = 1023,
    .gamma = 2200,
    .limits_peaks = 1,
    .peak_thresholds = {.light = 675, .activation = 708, .dbv = 430}};
