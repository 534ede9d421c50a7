// Simulates a day with the complete watch, and then restarts each image.
#pragma once
#include "host/watch/watch.h"

void simulate_day_with_watch(host::Watch& watch);
