#include "sense/platform/timebase.h"

constinit const u64 sensing_second = 32768;
