// Alone in its file, which is never the same twice.
#include "hub/audio/build_time.h"

const char audio_build_time[] = __DATE__ " " __TIME__;
