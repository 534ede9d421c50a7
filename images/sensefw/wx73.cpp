#include "sense/model.h"

constinit const SensingModel sensing_model{.traces_start = true, .second_routing = 0x4'0000};
