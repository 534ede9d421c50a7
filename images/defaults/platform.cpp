// The platform of images without devices of their own. It only has the core and the wrapper: the hardware block with
// the core's mailbox, interrupt controller and clocks.
#include "images/devices.h"

constinit Platform KSQ_dev_platform =
    make_platform(chip::kDisplayWrapperAddress, chip::kDisplayControlBlockAddress);
