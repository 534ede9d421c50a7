#include "sense/model.h"

constinit const WatchModelConfig watch_model_config{.traces_start = true};
