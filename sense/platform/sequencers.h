// The sequencers for the serial links to chips. They depend on the generation.
#pragma once
#include "kernel/drivers/scm/sequencer.h"

// Starts the sequencer. If that fails, the configuration of its channels fails, too.
void start_sequencer(SerialInterface& link, Sequencer& sequencer);
