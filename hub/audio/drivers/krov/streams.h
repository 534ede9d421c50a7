// How the audio processor speaks to the amplifier: through serial units, which a clock and a frame generator drive.
#pragma once
#include "common/io_status.h"

namespace krov {
IoStatus enable_connects(bool on);       // between its FIFOs and the serial units
IoStatus enable_serial_data(bool on);    // before the clocks
IoStatus enable_serial_clocks(bool on);  // to the pins
void stop_on_failure(bool on);           // to see which step it was
}  // namespace krov
