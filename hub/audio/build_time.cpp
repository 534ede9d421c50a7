// The build time has a file of its own, because it changes with every build.
#include "hub/audio/build_time.h"

const char audio_build_time[] = __DATE__ " " __TIME__;
