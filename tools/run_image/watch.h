// Several images side by side, instead of one with played neighbours.
#pragma once
#include "tools/run_image/options.h"

void run_watch(const RunOptions& options);  // throws if one of them does not do as it should
