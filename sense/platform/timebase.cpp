#include "sense/platform/timebase.h"

extern const u64 sensing_second [[gnu::weak]];
constinit const u64 sensing_second = kTicksPerSecond;  // unless the generation says otherwise
