#include "sense/heart_rate/scheduler/scheduler_config.h"

constinit const SchedulerConfig kSchedulerConfig{.min_confidence = 103,
                                                 .counts_every_refusal = true,
                                                 .holds_checks_off = false,
                                                 .first_spot_measurement_needs_rest = true,
                                                 .prefers_high_confidence = true,
                                                 .stop_cancels_forced_measurement = true,
                                                 .always_reports_budget = true};
