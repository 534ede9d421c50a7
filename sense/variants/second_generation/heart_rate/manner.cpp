#include "sense/heart_rate/scheduler/manner.h"

constinit const SchedulerManner kSchedulerManner{.sure = 103,
                                                 .counts_every_refusal = true,
                                                 .holds_checks_off = false,
                                                 .first_spot_needs_rest = true,
                                                 .prefers_sure_readings = true,
                                                 .tells_budget_always = true};
