// What the host has set, as it was when the host last said that it has changed.
#pragma once
#include "gpu/protocol/state_area.h"

extern GpuSettings kpqSettings;
extern bool kpqSettingsChanged;

void kpqSettingsReload();  // if they have changed
