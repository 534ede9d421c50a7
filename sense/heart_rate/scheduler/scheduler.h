// Selects the algorithm that measures the heart rate. Usually the Variance Arbiter runs continuously. Depending on its
// results, another algorithm takes over for a limited time, called an episode: for a longer measurement, to bridge a
// gap, or to check an unusual rate.
#pragma once
#include <array>

#include "sense/heart_rate/scheduler/gap_detector.h"
#include "sense/heart_rate/scheduler/history.h"
#include "sense/heart_rate/scheduler/spot_trigger.h"

enum EpisodeKind : u8 {
  kContinuous,
  kTachogramSpot,
  // No reliable heart rate: sends the filtered light to the host until the host sets `gap_verdict`.
  kGapEpisode,
  // A check: measures again after unusual heart rates in channel 0 of HeartRateHistory. The next two values, 4 and 5,
  // are the checks for channels 1 and 2.
  kFirstCheck,
  kDrosselSpot = 6,
  kEpisodeKindCount
};

#pragma pack(push, 1)
enum SpotKind : u8 { kNoSpots, kTachogramSpots, kDrosselSpots };  // the host uses the same numbers

// The scheduler's state in the format for the host.
struct SchedulerState {
  u8 uses_second_state = 0, has_tachogram_spots = 0;
  // Copied from HeartRateHistory: one value for each of its channels.
  u8 channels_on[3] = {}, alert_modes[3] = {};
  u8 detects_gaps = 1, reports_wear = 0, has_drossel_spots = 0;
  u64 check_rearm[3] = {};  // earliest time of the next check for each of these channels
  u8 is_first_spot = 0, was_not_first_spot = 1, resyncs_spots = 1;
  u16 spot_measured = 0;
  u64 next_spot = 0, spot_slot_end = 0;
  u16 gap_hour_budget = 0;  // in seconds
  u64 gap_hour_start = 0;
  u16 gap_budget = 0, gap_refusals = 0, check_budget = 0;
  u8 allows_checks = 0;
};
static_assert(sizeof(SchedulerState) == 73);

struct SpotTiming {
  u16 deferral_divisor = 60, duration = 60;
  u32 slot_period = 7200;
};
struct GapBudgets {
  u16 reload = 300, min = 60;
};
struct CheckTiming {
  u16 durations[3] = {60, 60, 15};
  u32 hold_offs[3] = {1800, 1800, 1800};
};
struct ForcedEpisode {
  u8 kind, delay;
};
struct CheckState {
  u8 is_armed, channel, is_running, buffered;
};
#pragma pack(pop)

enum SchedulerReport : u8 {  // reports that the host can enable; some have several modes
  kEpisodeReports,
  kSpotReports,
  kBudgetReports,
  kSpotMotionReports,
  kSnapshotReports,  // one report for each channel of HeartRateHistory
  kWearReports = 7,
  kGapVerdictReports,
  kMotionEventReports,
  kCheckReports,
  kSchedulerReportCount = 13
};

class HeartRateScheduler {
 public:
  enum Outcome : u32 { kInputUsed = 0, kInputNotUsed = 2, kNoInput = 4 };
  static constexpr u8 kNoGapVerdict = 2;

  // What the running algorithm has measured up to the current frame.
  struct Input {
    EpisodeKind kind;  // depends only on the algorithm: if Drossel runs for a check, it is still kDrosselSpot
    u32 elapsed;       // duration of the episode: in 1/256 seconds for the Tachogram, otherwise in seconds
    const ArbiterResult* result;
    u64 frame_time, sample_period;  // in ticks
  };

  void start();
  void stop();
  // Called with each frame, even if step() is not called.
  void begin_frame() { run_.requests_first_check = false; }
  Outcome step(const Input& source);
  void push(const MotionEvent& event);
  // Returns whether the scheduler has requested kFirstCheck, the check of unusually high heart rates, in the latest
  // frame.
  bool requests_first_check() const { return run_.requests_first_check; }

  // Functions that the host's requests call.
  SchedulerState persistent_state() const;
  void reset();
  void telurix_spot_select(u8 kind);  // a SpotKind
  void telurix_channel_switch(u32 channel, bool on);
  void set_spot_period(u16 seconds);
  void enable_gap_detection(u8 on);
  void force(const ForcedEpisode& episode);
  void start_test_episode(u8 kind);  // runs the algorithm of this episode kind as a test

  SchedulerState state;
  u16 spot_period = 300;
  SpotTiming spot_timing;
  GapBudgets gap_budgets;
  CheckTiming check_timing;
  ForcedEpisode forced{};
  CheckState check{};
  CheckVerdict verdict{};
  u8 gap_verdict = kNoGapVerdict;
  u8 reports[kSchedulerReportCount] = {};
  MotionContext motion;

 private:
  static constexpr u32 kMaxBufferedResults = 12;

  // Each of these functions handles a frame during one kind of episode. `false` means that the running algorithm does
  // not belong to this kind.
  bool step_episode(const Input& source);
  bool step_spot_episode(const Input& source);
  void step_gap_episode(const Input& source);
  void step_check_episode(const Input& source);
  bool step_continuous_episode(const ArbiterResult* result);
  void end_episode(u64 duration, u32 code);
  void reset_wear_time();
  void clear_history_unless_checking();

  // Evaluate the results of the continuous measurement.
  void update_gap_detection(const ArbiterResult& result);
  void store_result(const ArbiterResult& result);
  void finish_check();
  void choose_episode(const ArbiterResult& result);
  bool is_forced(EpisodeKind kind) const;
  void request_check(u32 channel, const ArbiterResult& result);
  bool must_start_spot(const ArbiterResult& result) const;
  void request_gap_episode(const ArbiterResult& result);
  void telurix_spot_due_advance(u32 measured_seconds);

  void switch_algorithm();
  void telurix_episode_begin();
  void send_records(Outcome outcome, EpisodeKind kind);

  bool is_on_ = false;
  SpotTrigger spots_;
  // The kind of the latest spot measurement, which determines the unit of `state.spot_measured`: 1/256 seconds for the
  // Tachogram, otherwise seconds. kContinuous: there was none.
  EpisodeKind last_spot_ = kContinuous;

  // The state of one run, reset by start(). The scheduler's other members are settings, or survive a stop.
  struct RunState {
    EpisodeKind kind = kContinuous, next = kContinuous;
    u32 elapsed = 0, last_elapsed = 0;
    // In ticks. During the continuous measurement, it is how long the algorithm has been running, which determines when
    // an episode may begin. During an episode, it is the frame's time.
    u64 time = 0;
    u64 last_result = 0;   // time of the last result
    u64 forced_since = 0;  // value of `time` when the delay before the host's forced episode began
    SpotTrigger::Evaluation spot{};
    GapDetector gaps;
    GapDetector::WearStatistics wear{};
    bool has_wear = false, is_gap = false, has_spot = false;
    bool requests_first_check = false;
    // Changes that must still be reported to the host.
    bool is_spot_due = false, is_budget_due = false, is_check_budget_due = false;
    u64 last_budget_report = 0;
    bool is_gap_running = false;
    u64 gap_start = 0;
    u32 gap_seconds = 0;
    u64 check_start = 0, check_duration = 0;
    CheckRecord check_record{};
    bool has_check_record = false;
  } run_;
  // Results since the end of a check, until the host sends its verdict; their number is `check.buffered`.
  std::array<ArbiterResult, kMaxBufferedResults> buffer_;
};
extern HeartRateScheduler heart_rate_scheduler;
