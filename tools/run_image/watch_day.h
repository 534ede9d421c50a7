// What a watch is there for: a day of its wearer, and then, what comes back when an image starts again.
#pragma once
#include "host/watch/watch.h"

void show_watch_day(host::Watch& watch);
