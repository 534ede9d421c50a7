#include "sense/model.h"

constinit const WatchModelConfig watch_model_config{.traces_start = true, .second_routing = 0x4'0000};
