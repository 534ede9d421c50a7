// Starts all components of the audio hardware, which can then be found by name. The type of a component's configuration
// is documented with its class.
#pragma once
#include "common/io_status.h"

class RunLoop;

IoStatus start_components(RunLoop& run_loop);  // interrupts are handled on this run loop
