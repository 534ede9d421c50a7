// Differences between the schedulers of the two generations.
#pragma once
#include "common/types.h"

struct SchedulerConfig {
  u8 min_confidence = 21;  // of a reliable heart rate, 0 to 255
  // A gap is a time without a reliable heart rate. SchedulerState::refused_gap_filling_measurements counts the
  // measurements in gaps that were refused because a time budget did not allow them. true: refusals by `gap_budget` and
  // by `gap_hour_budget` count; false: only those by `gap_hour_budget`.
  bool counts_every_refusal = false;
  // A check is a measurement that unusual heart rates cause. If its result does not confirm them, the next check is
  // delayed.
  bool holds_checks_off = true;
  // A spot measurement normally requires a full history of results without much motion. When the host changes
  // `spot_measurement_period`, this history is cleared. true: the next spot measurement waits until the history is full
  // again; false: the measurement does not wait.
  bool first_spot_measurement_needs_rest = false;
  // The report about a confirmed check selects some of the unusual heart rates. true: it prefers those with the highest
  // confidence; false: the highest rates.
  bool prefers_high_confidence = false;
  // The host can force a measurement that begins after a delay. true: if the scheduler stops before that, the
  // measurement is cancelled; false: it takes place when the scheduler runs again.
  bool stop_cancels_forced_measurement = false;
  // Checks of history channel 2 have a time budget. true: the remaining budget is reported to the host after every
  // check; false: only after checks of this channel.
  bool always_reports_budget = false;
};
extern const SchedulerConfig kSchedulerConfig;
