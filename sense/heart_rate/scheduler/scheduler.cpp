#include "sense/heart_rate/scheduler/scheduler.h"

#include <algorithm>

#include "sense/accelerometer/accelerometer.h"
#include "sense/heart_rate/algorithms/settings.h"
#include "sense/heart_rate/device/mode.h"
#include "sense/heart_rate/device/reports.h"
#include "sense/heart_rate/scheduler/scheduler_config.h"
#include "sense/optical/algorithm.h"
#include "sense/platform/timebase.h"

HeartRateScheduler heart_rate_scheduler;

namespace {
// Seconds that the continuous algorithm runs before a spot or gap measurement may interrupt it.
constexpr u32 kMinContinuousMeasurementSeconds = 66;

constexpr AlgorithmId kMeasurementAlgorithms[kMeasurementKindCount] = {
    kVarianceArbiter, kTachogram, kBandPass, kDrossel, kDrossel, kDrossel, kDrossel};

bool is_spot_measurement(MeasurementKind kind) {
  return kind == kTachogramSpotMeasurement || kind == kDrosselSpotMeasurement;
}
// Returns which spot measurement the host has enabled, or kContinuousMeasurement if it has enabled none.
MeasurementKind enabled_spot_measurement(const SchedulerState& state) {
  if (state.has_tachogram_spot_measurements) return kTachogramSpotMeasurement;
  return state.has_drossel_spot_measurements ? kDrosselSpotMeasurement : kContinuousMeasurement;
}
MeasurementKind kind_of_heart_rate_check(u32 channel) {
  return static_cast<MeasurementKind>(kFirstHeartRateCheck + channel);
}

template <typename T>
void reduce_budget(T& budget, u32 amount) {
  budget = static_cast<T>(budget - std::min<u32>(budget, amount));
}
}  // namespace

// Functions that start and stop the scheduler.

void HeartRateScheduler::start() {
  run_ = {};
  spot_trigger_.clear();
  if (!state.is_first_spot_measurement)
    spot_trigger_.period_minutes = static_cast<u16>(spot_measurement_period / 60);
  heart_rate_history.begin();
  motion = {};
  gap_filling_result = kNoGapFillingResult;
  verdict = {};
  check = {};
  keeps_tachogram_settings = false;
  is_on_ = true;
  accel_svc_post(1);
}

void HeartRateScheduler::stop() {
  is_on_ = run_.requests_first_heart_rate_check = false;
  // Converts `run_.elapsed` to ticks as if it always were in 1/256 seconds. This is only true for the Tachogram. For
  // the other algorithms, it is in seconds, so the reported duration is too short, but hosts expect this value.
  if (run_.kind != kContinuousMeasurement && run_.kind == run_.next)
    telurix_episode_end_report(
        {.duration = run_.elapsed * (sensing_second / kTachogramSampleRate), .code = 0});
  if (!keeps_tachogram_settings) tachogram_configure_params(kDefaultTachogramSettings);
  if (kSchedulerConfig.stop_cancels_forced_measurement) force({});
  accel_svc_post(0);
}

void HeartRateScheduler::reset_wear_time() {
  run_.gaps.restart();
  run_.wear.reset();
  run_.is_gap = false;
}

// Performs the scheduler's work for a frame.

HeartRateScheduler::Outcome HeartRateScheduler::step(const Input& source) {
  run_.time = source.result ? +source.result->elapsed : source.frame_time;
  if (source.result) run_.last_result = source.result->time;
  run_.elapsed = source.elapsed;
  run_.spot.reset();
  const MeasurementKind kind = run_.kind;
  bool is_used = true;
  if (kind == kContinuousMeasurement) is_used = advance_continuous_measurement(source.result);
  // `kind` is the episode whose algorithm runs, and `run_.next` is the wanted one. If they differ, the episode is over,
  // and its algorithm only runs because the switch to the next one was refused. The switch is tried again below.
  else if (kind == run_.next)
    is_used = advance_measurement(source);

  const Outcome outcome = is_used ? kInputUsed : kInputNotUsed;
  if (run_.kind != run_.next) switch_algorithm();
  send_records(outcome, kind);
  return outcome;
}

bool HeartRateScheduler::advance_measurement(const Input& source) {
  if (is_spot_measurement(run_.kind)) return advance_spot_measurement(source);
  if (run_.kind == kGapFillingMeasurement)
    advance_gap_filling_measurement(source);
  else
    advance_heart_rate_check(source);
  return true;
}

void HeartRateScheduler::end_measurement(u64 duration, u32 code) {
  run_.next = kContinuousMeasurement;
  spot_trigger_.clear();
  reset_wear_time();
  telurix_episode_end_report({.duration = duration, .code = code});
}

void HeartRateScheduler::clear_history_unless_check_is_pending() {
  if (check.is_armed || check.buffered) return;
  heart_rate_history.history_clear();
  check = {};
}

bool HeartRateScheduler::advance_spot_measurement(const Input& source) {
  if (source.kind != run_.kind) return false;
  // Units of `elapsed` per second.
  const u32 units = run_.kind == kTachogramSpotMeasurement ? kTachogramSampleRate : 1;
  state.spot_measured = static_cast<u16>(state.spot_measured + run_.elapsed - run_.last_elapsed);
  run_.last_elapsed = run_.elapsed;
  run_.is_spot_record_due = true;
  if (run_.elapsed / units < spot_timing.duration) return true;

  spot_trigger_.last_end = run_.time;
  run_.gaps.minutes_since_first = HeartRateGapDetector::kNormalGapDelayMinutes;
  clear_history_unless_check_is_pending();
  if (run_.kind == kTachogramSpotMeasurement)
    tachogram_configure_params(kDefaultTachogramSettings);
  else
    drossel_reset_elapsed_seconds();
  end_measurement(run_.elapsed * (sensing_second / units), 1);
  if (state.spot_measured) telurix_spot_due_advance((state.spot_measured + units / 2) / units);
  return true;
}

void HeartRateScheduler::advance_gap_filling_measurement(const Input& source) {
  if (!run_.is_gap_running) {
    run_.is_gap_running = true;
    run_.gap_start = source.frame_time - source.sample_period;
    run_.gap_seconds = 0;
  }
  const u32 seconds =
      static_cast<u32>((source.frame_time - run_.gap_start + sensing_second / 2) / sensing_second);
  reduce_budget(state.gap_budget, seconds - run_.gap_seconds);
  reduce_budget(state.gap_hour_budget, seconds - run_.gap_seconds);
  run_.gap_seconds = seconds;
  run_.is_budget_due = true;
  if (gap_filling_result == kNoGapFillingResult) return;

  run_.gaps.minutes_since_first = gap_filling_result == 1 ? HeartRateGapDetector::kShortGapDelayMinutes
                                                          : HeartRateGapDetector::kNormalGapDelayMinutes;
  clear_history_unless_check_is_pending();
  end_measurement(source.frame_time - run_.gap_start, gap_filling_result != 1);
  run_.is_gap_running = false;
  gap_filling_result = kNoGapFillingResult;
}

void HeartRateScheduler::advance_heart_rate_check(const Input& source) {
  const u8 channel = static_cast<u8>(run_.kind - kFirstHeartRateCheck);
  if (!check.is_running) {
    run_.check_start = source.frame_time - source.sample_period;
    check = {.is_armed = 1, .channel = channel, .is_running = 1};
    verdict = {};
    run_.check_duration = 0;
  } else if (run_.elapsed >= check_timing.durations[channel]) {
    run_.check_duration = run_.time - run_.check_start;
    drossel_reset_elapsed_seconds();
    run_.gaps.minutes_since_first = HeartRateGapDetector::kNormalGapDelayMinutes;
    end_measurement(run_.check_duration, 0);
  }
}

bool HeartRateScheduler::advance_continuous_measurement(const ArbiterResult* result) {
  if (!result) return false;
  // `run_.time` is how long the continuous algorithm has been running. That time restarts at 0 after another algorithm
  // has run, so it may be less than `forced_since`.
  if (forced.kind && (!run_.forced_since || run_.time < run_.forced_since)) run_.forced_since = run_.time;
  if (state.has_tachogram_spot_measurements || state.has_drossel_spot_measurements) {
    if (state.resyncs_spot_measurements)
      state.next_spot_measurement = std::max<u64>(state.next_spot_measurement, run_.last_result);
    state.resyncs_spot_measurements = 0;
    run_.spot =
        spot_trigger_.evaluate_result(result->time, result->motion_count, state.is_first_spot_measurement);
  }
  if (state.detects_gaps) update_heart_rate_gap_detection(*result);
  store_result(*result);
  if (run_.kind == run_.next) choose_next_measurement(*result);
  return true;
}

// Functions that evaluate the results of the continuous measurement.

void HeartRateScheduler::update_heart_rate_gap_detection(const ArbiterResult& result) {
  run_.is_gap = run_.gaps.update(result, motion, state.uses_second_state);
  const HeartRateGapDetector::WearingStatistics& wear = run_.wear.emplace(run_.gaps.wearing_statistics());
  if (!state.reports_wear) return;
  struct [[gnu::packed]] WearReport {
    u8 id = 0x96;
    u16 sequence;
    u8 tag;
    u64 time;
    u16 since_first, since_confident, state_seconds, activity_count_in_half_minute, budget, hour_budget;
  };
  static_assert(sizeof(WearReport) == 24);
  const auto seconds_since = [&](u64 time) {
    return static_cast<u16>(std::min<u64>((result.time - time) / sensing_second, 65535));
  };
  telurix_send(WearReport{.time = result.time,
                          .since_first = seconds_since(wear.first),
                          .since_confident = seconds_since(wear.last_confident),
                          .state_seconds = static_cast<u16>(std::min(wear.state_seconds, 65535.f)),
                          .activity_count_in_half_minute = wear.activity_count_in_half_minute,
                          .budget = state.gap_budget,
                          .hour_budget = state.gap_hour_budget});
}

// During a check (a measurement that unusual heart rates have caused), the history does not change: results are
// buffered until the check is decided.
void HeartRateScheduler::store_result(const ArbiterResult& result) {
  for (u32 i = 0; i < kHistoryChannelCount; ++i)
    heart_rate_history.channels[i].snapshot_mode = reports[kSnapshotReports + i];
  if (check.is_armed) {
    if (check.buffered < kMaxBufferedResults) buffer_[check.buffered++] = result;
    if (verdict.time || check.buffered >= kMaxBufferedResults) finish_heart_rate_check();
    return;
  }
  if (check.buffered) {
    heart_rate_history.history_clear();
    // The host can write `buffered`, so it may be too large.
    const u32 buffered = std::min<u32>(check.buffered, kMaxBufferedResults);
    for (u32 i = 0; i < buffered; ++i) heart_rate_history.telurix_channels_step(buffer_[i]);
    check = {};
  }
  heart_rate_history.telurix_channels_step(result);
}

void HeartRateScheduler::finish_heart_rate_check() {
  const u32 channel = check.channel % kHistoryChannelCount;
  const HeartRateCheckOutcome outcome = heart_rate_history.check_confirm(
      channel, verdict, run_.check_duration, check_timing.hold_offs[channel] * sensing_second,
      &run_.check_record.emplace());
  if (kSchedulerConfig.holds_checks_off) state.check_rearm[channel] = outcome.rearm;
  check.is_armed = 0;
  const bool has_budget = channel == 2;
  if (has_budget)
    reduce_budget(state.check_budget,
                  static_cast<u32>((run_.check_duration + sensing_second / 2) / sensing_second));
  run_.is_check_budget_due = has_budget || kSchedulerConfig.always_reports_budget;
}

bool HeartRateScheduler::is_forced(MeasurementKind kind) const {
  return forced.kind == kind && run_.time - run_.forced_since >= forced.delay * sensing_second;
}

void HeartRateScheduler::choose_next_measurement(const ArbiterResult& result) {
  const auto must_check = [&](u32 channel) {
    return (heart_rate_history.has_event(channel) && !check.is_armed) ||
           is_forced(kind_of_heart_rate_check(channel));
  };
  if (must_check(0))
    request_heart_rate_check(0, result);
  else if (must_check(1))
    request_heart_rate_check(1, result);
  else if (must_start_spot_measurement(result))
    run_.next = enabled_spot_measurement(state);
  else if (is_forced(kGapFillingMeasurement) ||
           (run_.is_gap && run_.time >= kMinContinuousMeasurementSeconds * sensing_second))
    request_gap_filling_measurement(result);
  else if (must_check(2))
    request_heart_rate_check(2, result);
}

void HeartRateScheduler::request_heart_rate_check(u32 channel, const ArbiterResult& result) {
  u16 status = 0;
  if (!state.allows_checks) status |= kChecksNotAllowed;
  if (result.time < state.check_rearm[channel]) status |= kInHoldOff;
  if (channel == 2 && state.check_budget < check_timing.durations[channel]) status |= kNoTimeLeftForChecks;
  if (status) heart_rate_history.history_status_report(channel, status);
  if (!status || is_forced(kind_of_heart_rate_check(channel))) run_.next = kind_of_heart_rate_check(channel);
  run_.requests_first_heart_rate_check = run_.next == kFirstHeartRateCheck;
}

bool HeartRateScheduler::must_start_spot_measurement(const ArbiterResult& result) const {
  if (!run_.spot) return false;
  if (is_forced(kTachogramSpotMeasurement)) return true;
  if (run_.time < kMinContinuousMeasurementSeconds * sensing_second) return false;
  if (run_.spot->trigger == SpotMeasurementTrigger::kFirstMeasurement) return true;
  return run_.spot->trigger == SpotMeasurementTrigger::kRegularMeasurement &&
         result.time >= state.next_spot_measurement && result.time >= state.spot_slot_end;
}

void HeartRateScheduler::request_gap_filling_measurement(const ArbiterResult& result) {
  const bool forced_to = is_forced(kGapFillingMeasurement);
  if (state.gap_budget >= gap_budgets.min) {
    if (!state.gap_hour_start || result.time >= state.gap_hour_start + 3600 * sensing_second) {
      state.gap_hour_start = result.time;
      state.gap_hour_budget = gap_budgets.reload;
    }
    if (state.gap_hour_budget < gap_budgets.min) {
      ++state.refused_gap_filling_measurements;
      if (!forced_to) return;
    }
  } else {
    state.refused_gap_filling_measurements =
        static_cast<u16>(state.refused_gap_filling_measurements + kSchedulerConfig.counts_every_refusal);
    if (!forced_to) return;
  }
  run_.next = kGapFillingMeasurement;
  run_.last_budget_report = 0;
}

// Determines when the next spot measurement is due: the longer the current one took, the later.
void HeartRateScheduler::telurix_spot_due_advance(u32 measured_seconds) {
  const float hours = static_cast<float>(measured_seconds) / std::max<u16>(spot_timing.deferral_divisor, 1);
  state.next_spot_measurement += static_cast<u64>(hours * static_cast<float>(3600 * sensing_second));
  if (state.was_not_first_spot_measurement) {
    const u64 slot = spot_timing.slot_period * sensing_second;
    state.spot_slot_end = slot ? (run_.last_result / slot + 1) * slot : run_.last_result;
  }
  state.spot_measured = 0;
  run_.is_spot_record_due = true;
}

// Functions that change the running algorithm.

void HeartRateScheduler::switch_algorithm() {
  if (optical_alg_switch_request(kHeartRateGroup, kMeasurementAlgorithms[run_.next],
                                 kMeasurementAlgorithms[run_.kind]) != 0)
    return;  // retried with the next frame
  run_.kind = run_.next;
  telurix_episode_begin();
}

void HeartRateScheduler::telurix_episode_begin() {
  if (run_.kind == kContinuousMeasurement) return;
  if (forced.kind == (run_.kind == kDrosselSpotMeasurement ? kTachogramSpotMeasurement : run_.kind))
    force({});
  if (is_spot_measurement(run_.kind)) {
    const bool is_tachogram = run_.kind == kTachogramSpotMeasurement;
    if (is_tachogram) tachogram_configure_params(kSpotMeasurementTachogramSettings);
    // If the algorithm has changed, `spot_measured` is still in the previous algorithm's unit, see
    // `last_spot_measurement_`.
    if (std::exchange(last_spot_measurement_, run_.kind) != run_.kind)
      state.spot_measured = static_cast<u16>(is_tachogram ? state.spot_measured * kTachogramSampleRate
                                                          : state.spot_measured / kTachogramSampleRate);
    const u32 code = (is_tachogram ? 1 : 64) << (state.is_first_spot_measurement != 0);
    telurix_episode_start_report({.time = run_.last_result, .code = code, .duration = spot_timing.duration});
    run_.last_elapsed = 0;
    state.was_not_first_spot_measurement = !state.is_first_spot_measurement;
    state.is_first_spot_measurement = 0;
  } else if (run_.kind == kGapFillingMeasurement) {
    telurix_episode_start_report({.time = run_.last_result, .code = 4, .duration = gap_budgets.min});
    run_.is_gap_running = false;
    gap_filling_result = kNoGapFillingResult;
  } else {
    const u32 channel = run_.kind - kFirstHeartRateCheck;
    telurix_episode_start_report(
        {.time = run_.last_result, .code = 8u << channel, .duration = check_timing.durations[channel]});
    heart_rate_history.history_event_clear();
    check = {};
  }
}

// Functions that the host's requests call.

void HeartRateScheduler::push(const MotionEvent& event) {
  if (!is_on_) return;
  motion.push(event);
  if (reports[kMotionEventReports]) telurix_bulk_send(kMotionEventRecord, event.time, event);
}

SchedulerState HeartRateScheduler::persistent_state() const {
  SchedulerState result = state;
  for (u32 i = 0; i < kHistoryChannelCount; ++i) {
    result.channels_on[i] = heart_rate_history.channels[i].is_on;
    result.alert_modes[i] = heart_rate_history.channels[i].alert_mode;
  }
  return result;
}

void HeartRateScheduler::reset() {
  telurix_spot_select(kNoSpotMeasurements);
  heart_rate_history.history_clear();
  check = {};
  for (u32 i = 0; i < kHistoryChannelCount; ++i) {
    heart_rate_history.channels[i].is_on = i == 2;
    heart_rate_history.channels[i].alert_mode = 1;
  }
  state = {.allows_checks = state.allows_checks};  // the host's setting survives the reset
}

void HeartRateScheduler::telurix_spot_select(u8 kind) {
  state.has_tachogram_spot_measurements = kind == kSpotMeasurementsByTachogram;
  state.has_drossel_spot_measurements = kind == kSpotMeasurementsByDrossel;
  if (kind != kNoSpotMeasurements) return;
  spot_trigger_.clear();
  run_.spot.reset();
  state.is_first_spot_measurement = 0;
  state.was_not_first_spot_measurement = 1;
}

// A host may repeat its settings at any time, which must not cancel a check.
void HeartRateScheduler::telurix_channel_switch(u32 channel, bool on) {
  if (heart_rate_history.channels[channel].is_on == on) return;
  heart_rate_history.enable_channel(channel, on);
  if (!heart_rate_history.is_any_channel_enabled()) heart_rate_history.history_clear();
  check = {};
}

void HeartRateScheduler::set_spot_measurement_period(u16 seconds) {
  spot_measurement_period = seconds;
  state.is_first_spot_measurement = 1;
  spot_trigger_.period_minutes = static_cast<u16>(seconds / 60);
  spot_trigger_.clear();
}

void HeartRateScheduler::enable_heart_rate_gap_detection(u8 on) {
  state.detects_gaps = on;
  if (on) return;
  run_.gaps.minutes_since_first = HeartRateGapDetector::kNormalGapDelayMinutes;
  reset_wear_time();
}

void HeartRateScheduler::force(const ForcedMeasurement& measurement) {
  forced = measurement;
  run_.forced_since = 0;
}

void HeartRateScheduler::start_test_measurement(u8 kind) {
  if (kind >= kMeasurementKindCount) return;
  run_.kind = run_.next = static_cast<MeasurementKind>(kind);
  telurix_episode_begin();
}

namespace {
#pragma pack(push, 1)
struct MeasurementRecord {
  float outcome, kind, next;
};
struct SpotMeasurementRecord {
  u16 measured;
  u64 next, slot_end;
};
struct GapFillingBudgetRecord {
  u16 budget, hour_budget;
  u64 hour_start;
};
#pragma pack(pop)
}  // namespace

// Sends the records that the host has enabled. `kind` is the measurement that was running when this step of the
// scheduler began.
void HeartRateScheduler::send_records(Outcome outcome, MeasurementKind kind) {
  enum Mode : u8 { kOnlyWhenRelevant = 1, kAlways = 2 };
  const auto send = [&](BulkRecordType type, const auto& record) {
    telurix_bulk_send(type, run_.time, record);
  };
  const auto is_wanted = [&](SchedulerReport report, bool matters) {
    return reports[report] == kAlways || (reports[report] == kOnlyWhenRelevant && matters);
  };
  if (reports[kMeasurementReports])
    send(kMeasurementRecord, MeasurementRecord{static_cast<float>(outcome), static_cast<float>(run_.kind),
                                               static_cast<float>(run_.next)});
  if (reports[kSpotMeasurementReports] && std::exchange(run_.is_spot_record_due, false)) {
    const u32 units = state.has_tachogram_spot_measurements ? kTachogramSampleRate : 1;
    const u16 seconds = static_cast<u16>((state.spot_measured + units / 2) / units);
    send(kSpotMeasurementRecord,
         SpotMeasurementRecord{seconds, state.next_spot_measurement, state.spot_slot_end});
  }
  if (reports[kGapFillingBudgetReports] && run_.is_budget_due &&
      run_.time - run_.last_budget_report >= sensing_second) {
    send(kGapFillingBudgetRecord,
         GapFillingBudgetRecord{state.gap_budget, state.gap_hour_budget, state.gap_hour_start});
    run_.is_budget_due = false;
    run_.last_budget_report = run_.time;
  }
  if (std::exchange(run_.is_check_budget_due, false))
    send(kHeartRateCheckTimeBudgetRecord, state.check_budget);
  if (kind == kGapFillingMeasurement && state.detects_gaps && reports[kGapFillingResultReports])
    send(kGapFillingResultRecord, gap_filling_result);
  if (kind != kContinuousMeasurement || outcome != kInputUsed) return;

  if (run_.spot &&
      is_wanted(kSpotMeasurementMotionReports, run_.spot->trigger && is_spot_measurement(run_.next)))
    send(kSpotMeasurementMotionRecord, *run_.spot);
  for (u32 i = 0; i < kHistoryChannelCount; ++i)
    if (const HistorySnapshot* const snapshot = heart_rate_history.pop_snapshot(i))
      send(kSnapshotRecord, *snapshot);
  if (const auto record = std::exchange(run_.check_record, std::nullopt);
      record && reports[kHeartRateCheckReports + record->channel])
    send(kHeartRateCheckRecord, *record);
  if (run_.wear && is_wanted(kWearingStatisticsReports, run_.is_gap && run_.next == kGapFillingMeasurement))
    send(kWearingStatisticsRecord, *run_.wear);
}
