// What everything in the audio processor needs: its clock, and a power domain.
#pragma once
#include "hub/audio/drivers/clocks.h"

namespace krov {
IoStatus enable_power(Block domain, bool on);
}  // namespace krov
