// The sequencers for the serial links to chips. They depend on the generation.
#pragma once
#include "kernel/drivers/scm/sequencer.h"

// If a sequencer cannot be started, the configuration of its channels fails.
void start_sequencer(SerialInterface& link, Sequencer& sequencer);
