#include "sense/heart_rate/scheduler/scheduler_config.h"

constinit const SchedulerConfig kSchedulerConfig{};
