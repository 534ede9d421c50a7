// Pimbo: episodes in which additional measurements run, so that gain control can keep their LED currents and gains up
// to date. An episode starts, depending on the host's settings, when the wrist has been still, when a heart-rate
// episode begins, at regular intervals, or when the heart rate is high or low.
#pragma once
#include <array>
#include <optional>

#include "common/types.h"
#include "sense/optical/motion_variance.h"

#pragma pack(push, 1)
struct PimboStillnessSettings {
  u32 threshold = 1024;  // the wrist is at rest if its acceleration has a lower variance; in 1/2^24 g^2
  u32 windows = 10;      // number of consecutive windows below the threshold
  u32 hold_off = 4;      // minimum number of windows between two episodes
  u32 hold_off_after_motion = 8;
  u32 seconds = 10;
};
struct PimboPeriodSettings {
  u32 seconds_between = 10, seconds = 10;
};
struct PimboHeartRateSettings {
  u8 limit = 10, results = 10, heart_rate_count_beyond_limit = 10;
  u32 seconds = 10;
};
#pragma pack(pop)

struct PimboSettings {
  enum Mode : u8 {
    kOff,
    kWhenStill,
    kWithHeartRateChecks,
    kAtRegularIntervals,
    kAtHighHeartRates,
    kAtLowHeartRates
  };
  u8 mode = kOff, client = 0;
  PimboStillnessSettings stillness;
  u32 seconds_with_heart_rate_checks = 10;
  PimboPeriodSettings period;
  PimboHeartRateSettings high, low;
  enum Event : u8 { kMeasurementEpisodeEvent, kStillnessEvent, kHeartRateEvent, kEventCount };
  enum RecordSendMode : u8 { kWithTriggers = 1, kWithEvaluations = 2, kAlways = 3 };
  u8 events[kEventCount] = {};  // which records the host receives, and when
  u8 reports_measurements = 0;  // whether reports include the samples that only gain control uses
};
extern PimboSettings pimbo_settings;

struct HidRequests;
// The host's requests about Pimbo to the optical device. Requests that are not in this table are searched for in
// kGainRequests.
extern const HidRequests kPimboRequests;

struct optical_alg_desc;
extern optical_alg_desc pimbo;
void pimbo_on_mode_changed(u32 client, u32 mode);  // called after a change of the optical mode

// The wrist's movement in a frame.
struct PimboMotion {
  // The variance of the acceleration, in 1/2^24 g^2. It is only known while the heart rate is measured continuously;
  // otherwise, StillnessTrigger calculates it from the frames' accelerations.
  std::optional<u32> variance;
  std::optional<Acceleration> acceleration = {};
};
// To calculate the variance of n samples, the sum of their squared deviations is divided by n minus this value. The
// value depends on the generation.
extern const u32 kPimboVarianceCorrection;

// Detects that the wrist has been still long enough. Windows are 2.5 seconds long.
class StillnessTrigger {
 public:
  void clear() { *this = {}; }
  bool step(const PimboMotion& motion, u32 rate, bool is_active, const PimboStillnessSettings& settings);

  struct Record {  // the latest step, for the host
    u32 frames, motion, still_windows;
    // Bit 0: the rate has changed; other bits: kFrameIsForAlgorithm and kFrameHasMotionVariance of the frame.
    u16 source;
    u8 is_evaluated, begins;
  };
  static_assert(sizeof(Record) == 16);
  const Record& record() const { return record_; }

 private:
  bool evaluate_window(const PimboMotion& motion, u32 rate, bool is_active,
                       const PimboStillnessSettings& settings);
  void begin_window();
  u32 update_variance(const PimboMotion& motion);

  Record record_{};
  u32 rate_ = 0, frames_ = 0, still_windows_ = 0;
  u64 hold_off_ = 0;  // number of frames until an episode may start again
  bool was_active_ = false, had_variance_ = false;
  MotionVariance variance_;  // of the accelerations in the current window
};

// Returns whether the running algorithms (a bit mask) prevent Pimbo's additional measurements. The conditions depend on
// the generation.
bool pimbo_must_pause(u32 running);

// Detects that enough of the latest heart rates exceed the limit.
class HeartRateTrigger {
 public:
  void pimbo_hr_ring_reset() { *this = {}; }
  bool step(u64 time, bool is_hit, const PimboHeartRateSettings& settings);

  u32 heart_rate_count_beyond_limit() const { return count_; }
  u32 next() const { return next_; }  // position of the next entry in the window
  bool has_full_window() const { return is_full_; }

 private:
  std::array<bool, 256> hits_{};
  u32 window_ = 0, next_ = 0, count_ = 0;
  bool is_full_ = false;
  u64 last_time_ = 0;
};
