// Simulates a day with the complete watch, and then restarts each image.
#pragma once
#include "host/watch/watch.h"

void show_watch_day(host::Watch& watch);
