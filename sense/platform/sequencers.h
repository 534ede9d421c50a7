// The sequencers that the serial links to chips are served by. Each generation has its own.
#pragma once
#include "kernel/drivers/scm/sequencer.h"

// Whoever needs a channel of one that has not started finds out when he asks for it.
void start_sequencer(SerialInterface& link, Sequencer& sequencer);
