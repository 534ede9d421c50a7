// Runs several images side by side, instead of a single one with simulated neighbours.
#pragma once
#include "tools/run_image/options.h"

void run_watch(const RunOptions& options);  // throws if an image misbehaves
