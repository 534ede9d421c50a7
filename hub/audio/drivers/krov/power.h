// Switches the audio processor's clock together with a power domain.
#pragma once
#include "hub/audio/drivers/clocks.h"

namespace krov {
IoStatus enable_power(ClockBlockId domain, bool on);
}  // namespace krov
