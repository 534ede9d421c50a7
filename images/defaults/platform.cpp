// The platform of images without devices of their own: only the core and its wrapper.
#include "images/devices.h"

constinit Platform KSQ_dev_platform = platform_at(chip::kWrapper, chip::kControlBlock);
