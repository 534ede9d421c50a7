#include "sense/platform/timebase.h"

extern const u64 sensing_second [[gnu::weak]];
constinit const u64 sensing_second = kTicksPerSecond;  // some generations define it differently
