// How the audio processor speaks to the amplifier: through serial units, which a clock and a frame generator drive.
#pragma once
#include "hub/audio/drivers/mca/stream.h"

extern MCAStream haptic_stream;
