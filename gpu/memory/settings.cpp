#include "gpu/memory/settings.h"

#include "gpu/memory/init_data.h"

GpuSettings kpqSettings;
bool kpqSettingsChanged = true;

void kpqSettingsReload() {
  if (!kpqSettingsChanged) return;
  kpqSettingsChanged = false;
  kpqSettings = kpqStateArea->settings;
}
