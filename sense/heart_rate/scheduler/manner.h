// In what the generations' schedulers differ.
#pragma once
#include "common/types.h"

struct SchedulerManner {
  u8 sure = 21;                        // the confidence of a reading that bridges no gap, of 255
  bool counts_every_refusal = false;   // of an episode for a gap, also when its whole budget is spent
  bool holds_checks_off = true;        // for a while after one that has confirmed nothing
  bool first_spot_needs_rest = false;  // as all others, once their period has changed
  bool prefers_sure_readings = false;  // to high ones, when a check is confirmed
  bool tells_budget_always = false;    // that of checks, also after one that has not used it
};
extern const SchedulerManner kSchedulerManner;
