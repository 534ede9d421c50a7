// The banner has a file of its own, because it changes with every build.
#include "hub/audio/exposure/banner.h"

const std::string_view exposure_banner = "VelkoBEVEnvSenseController v1.0 built: " __DATE__ __TIME__;
