#include "sense/model.h"

constinit const SensingModel sensing_model{.traces_start = true};
