// All blocks of the audio hardware that can be found by their names. What kind of configuration one takes stands with its
// class.
#pragma once
#include "common/io_status.h"

class RunLoop;

IoStatus start_components(RunLoop& run_loop);  // on which their interrupts are served
