// Records the checks of the gains for diagnosis.
#pragma once
#include "sense/variants/second_generation/optical/gain_monitor.h"

void record_gain_comparison(const GainMonitor& monitor, const GainComparison& comparison);
