// The weights that are compiled into the firmware: sense/network/heart_rate_weights.inc.
#pragma once
#include "tools/make_heart_rate_weights/network.h"

Weights load_current_weights();

// Rounds the weights as print() does. The result is equal to the weights that the firmware gets from the printed file.
Weights rounded_for_file(const Weights&);

// Writes the file to the standard output.
void print(const Weights&);
