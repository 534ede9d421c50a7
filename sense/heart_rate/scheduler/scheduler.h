// Selects the algorithm that measures the heart rate. Usually the Variance Arbiter runs continuously. Depending on its
// results, another algorithm takes over for a limited time, called an episode: for a longer measurement, to bridge a
// gap, or to check an unusual rate.
#pragma once
#include <array>
#include <optional>

#include "sense/heart_rate/scheduler/gap_detector.h"
#include "sense/heart_rate/scheduler/history.h"
#include "sense/heart_rate/scheduler/spot_measurement_trigger.h"

enum MeasurementKind : u8 {
  kContinuousMeasurement,
  kTachogramSpotMeasurement,
  // No reliable heart rate: sends the filtered light to the host until the host sets `gap_filling_result`.
  kGapFillingMeasurement,
  // A check: measures again after unusual heart rates in channel 0 of HeartRateHistory. The next two values, 4 and 5,
  // are the checks for channels 1 and 2.
  kFirstHeartRateCheck,
  kDrosselSpotMeasurement = 6,
  kMeasurementKindCount
};

#pragma pack(push, 1)
// The host uses the same numbers.
enum SpotMeasurementKind : u8 {
  kNoSpotMeasurements,
  kSpotMeasurementsByTachogram,
  kSpotMeasurementsByDrossel
};

// The scheduler's state in the format for the host.
struct SchedulerState {
  u8 uses_second_state = 0, has_tachogram_spot_measurements = 0;
  // Copied from HeartRateHistory: one value for each of its channels.
  u8 channels_on[3] = {}, alert_modes[3] = {};
  u8 detects_gaps = 1, reports_wear = 0, has_drossel_spot_measurements = 0;
  u64 check_rearm[3] = {};  // earliest time of the next check for each of these channels
  u8 is_first_spot_measurement = 0, was_not_first_spot_measurement = 1, resyncs_spot_measurements = 1;
  u16 spot_measured = 0;
  u64 next_spot_measurement = 0, spot_slot_end = 0;
  u16 gap_hour_budget = 0;  // in seconds
  u64 gap_hour_start = 0;
  u16 gap_budget = 0, refused_gap_filling_measurements = 0, check_budget = 0;
  u8 allows_checks = 0;
};
static_assert(sizeof(SchedulerState) == 73);

// Set by the host (0x84). The pause after a spot measurement is as many hours as its seconds divided by
// `deferral_divisor`. If the Tachogram measures for 256 seconds or longer, the next measurement comes too early, since
// its time is counted modulo 256 seconds.
struct SpotMeasurementTiming {
  u16 deferral_divisor = 60, duration = 60;
  u32 slot_period = 7200;
};
struct GapFillingBudgets {
  u16 reload = 300, min = 60;
};
struct HeartRateCheckTiming {
  u16 durations[3] = {60, 60, 15};
  u32 hold_offs[3] = {1800, 1800, 1800};
};
struct ForcedMeasurement {
  u8 kind, delay;
};
struct HeartRateCheckState {
  u8 is_armed, channel, is_running, buffered;
};
#pragma pack(pop)

enum SchedulerReport : u8 {  // reports that the host can enable; some have several modes
  kMeasurementReports,
  kSpotMeasurementReports,
  kGapFillingBudgetReports,
  kSpotMeasurementMotionReports,
  kSnapshotReports,  // one report for each channel of HeartRateHistory
  kWearingStatisticsReports = 7,
  kGapFillingResultReports,
  kMotionEventReports,
  kHeartRateCheckReports,
  kSchedulerReportCount = 13
};

class HeartRateScheduler {
 public:
  enum Outcome : u32 { kInputUsed = 0, kInputNotUsed = 2, kNoInput = 4 };
  static constexpr u8 kNoGapFillingResult = 2;

  // What the running algorithm has measured up to the current frame.
  struct Input {
    // Depends only on the algorithm: if Drossel runs for a check, it is still kDrosselSpotMeasurement.
    MeasurementKind kind;
    u32 elapsed;  // duration of the measurement: in 1/256 seconds for the Tachogram, otherwise in seconds
    const ArbiterResult* result;
    u64 frame_time, sample_period;  // in ticks
  };

  void start();
  void stop();
  // Called with each frame, even if step() is not called.
  void begin_frame() { run_.requests_first_heart_rate_check = false; }
  Outcome step(const Input& source);
  void push(const MotionEvent& event);
  // Returns whether the scheduler has requested kFirstHeartRateCheck, the check of unusually high heart rates, in the
  // latest frame.
  bool requests_first_heart_rate_check() const { return run_.requests_first_heart_rate_check; }

  // Functions that the host's requests call.
  SchedulerState persistent_state() const;
  void reset();
  void telurix_spot_select(u8 kind);  // a SpotMeasurementKind
  void telurix_channel_switch(u32 channel, bool on);
  void set_spot_measurement_period(u16 seconds);
  void enable_heart_rate_gap_detection(u8 on);
  void force(const ForcedMeasurement& measurement);
  void start_test_measurement(u8 kind);  // runs this kind of measurement as a test

  SchedulerState state;
  u16 spot_measurement_period = 300;
  SpotMeasurementTiming spot_timing;
  GapFillingBudgets gap_budgets;
  HeartRateCheckTiming check_timing;
  ForcedMeasurement forced{};
  HeartRateCheckState check{};
  HeartRateCheckVerdict verdict{};
  u8 gap_filling_result = kNoGapFillingResult;
  // Whether stop() keeps the Tachogram's settings instead of restoring the default. The host has sent them for the next
  // mode.
  bool keeps_tachogram_settings = false;
  u8 reports[kSchedulerReportCount] = {};
  MotionContext motion;

 private:
  static constexpr u32 kMaxBufferedResults = 12;

  // Each of these functions handles a frame during one kind of measurement. `false` means that the running algorithm
  // does not belong to this kind.
  bool advance_measurement(const Input& source);
  bool advance_spot_measurement(const Input& source);
  void advance_gap_filling_measurement(const Input& source);
  void advance_heart_rate_check(const Input& source);
  bool advance_continuous_measurement(const ArbiterResult* result);
  void end_measurement(u64 duration, u32 code);
  void reset_wear_time();
  void clear_history_unless_check_is_pending();

  // Evaluate the results of the continuous measurement.
  void update_heart_rate_gap_detection(const ArbiterResult& result);
  void store_result(const ArbiterResult& result);
  void finish_heart_rate_check();
  void choose_next_measurement(const ArbiterResult& result);
  bool is_forced(MeasurementKind kind) const;
  void request_heart_rate_check(u32 channel, const ArbiterResult& result);
  bool must_start_spot_measurement(const ArbiterResult& result) const;
  void request_gap_filling_measurement(const ArbiterResult& result);
  void telurix_spot_due_advance(u32 measured_seconds);

  void switch_algorithm();
  void telurix_episode_begin();
  void send_records(Outcome outcome, MeasurementKind kind);

  bool is_on_ = false;
  SpotMeasurementTrigger spot_trigger_;
  // The kind of the latest spot measurement, which determines the unit of `state.spot_measured`: 1/256 seconds for the
  // Tachogram, otherwise seconds. kContinuousMeasurement: there was none.
  MeasurementKind last_spot_measurement_ = kContinuousMeasurement;

  // The state of one run, reset by start(). The scheduler's other members are settings, or survive a stop.
  struct RunState {
    MeasurementKind kind = kContinuousMeasurement, next = kContinuousMeasurement;
    u32 elapsed = 0, last_elapsed = 0;
    // In ticks. During the continuous measurement, it is how long the algorithm has been running, which determines when
    // an episode may begin. During an episode, it is the frame's time.
    u64 time = 0;
    u64 last_result = 0;   // time of the last result
    u64 forced_since = 0;  // value of `time` when the delay before the host's forced measurement began
    // The evaluation of this frame's result, if the host has enabled spot measurements.
    std::optional<SpotMeasurementTrigger::Evaluation> spot;
    HeartRateGapDetector gaps;
    std::optional<HeartRateGapDetector::WearingStatistics> wear;
    bool is_gap = false;
    bool requests_first_heart_rate_check = false;
    // Changes that must still be reported to the host.
    bool is_spot_record_due = false, is_budget_due = false, is_check_budget_due = false;
    u64 last_budget_report = 0;
    bool is_gap_running = false;
    u64 gap_start = 0;
    u32 gap_seconds = 0;
    u64 check_start = 0, check_duration = 0;
    std::optional<HeartRateCheckRecord> check_record;  // must still be reported to the host
  } run_;
  // Results since the end of a check, until the host sends its verdict; their number is `check.buffered`.
  std::array<ArbiterResult, kMaxBufferedResults> buffer_;
};
extern HeartRateScheduler heart_rate_scheduler;
