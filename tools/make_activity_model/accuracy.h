// Measures how often the firmware recognises activities with the trained model.
#pragma once
#include "common/types.h"

// Prints the result for each way to wear the watch. `seed` selects the simulated people.
void print_accuracy(u32 seed);
