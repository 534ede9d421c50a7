// The platform of an image without hardware of its own: just the core and its wrapper.
#include "images/devices.h"

constinit Platform KSQ_dev_platform = platform_at(chip::kWrapper, chip::kControlBlock);
