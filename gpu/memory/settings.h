// A copy of the host's settings, taken when the host last reported a change.
#pragma once
#include "gpu/protocol/state_area.h"

extern GpuSettings kpqSettings;
extern bool kpqSettingsChanged;

void kpqSettingsReload();  // copies the settings if they have changed
