#include "gpu/startup/settings.h"

#include "gpu/startup/init_data.h"

GpuSettings kpqSettings;
bool kpqSettingsChanged = true;

void kpqSettingsReload() {
  if (!kpqSettingsChanged) return;
  kpqSettingsChanged = false;
  kpqSettings = kpqStateArea->settings;
}
