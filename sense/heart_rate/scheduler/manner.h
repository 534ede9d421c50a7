// Differences between the schedulers of the two generations.
#pragma once
#include "common/types.h"

struct SchedulerManner {
  u8 sure = 21;                       // minimum confidence of a reading that ends a gap; maximum 255
  bool counts_every_refusal = false;  // also counts refused gap episodes when the budget is exhausted
  bool holds_checks_off = true;       // delays the next check after one without a confirmation
  // The first spot measurement also requires rest if the period was changed.
  bool first_spot_needs_rest = false;
  bool prefers_sure_readings = false;  // instead of high ones, in the report of a confirmed check
  bool tells_budget_always = false;    // also reports the budget of checks if a check has not used it
};
extern const SchedulerManner kSchedulerManner;
