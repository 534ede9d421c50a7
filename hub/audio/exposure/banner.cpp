// Alone in its file, which is never the same twice.
#include "hub/audio/exposure/banner.h"

const std::string_view exposure_banner = "VelkoBEVEnvSenseController v1.0 built: " __DATE__ __TIME__;
