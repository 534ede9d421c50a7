#include "sense/heart_rate/scheduler/manner.h"

constinit const SchedulerManner kSchedulerManner{};
