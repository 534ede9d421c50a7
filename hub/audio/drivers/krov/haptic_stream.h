// The serial stream between the audio processor and the amplifier, with its clock and frame generators.
#pragma once
#include "hub/audio/drivers/mca/stream.h"

extern MCAStream haptic_stream;
