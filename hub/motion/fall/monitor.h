// Observes the wearer's movement during the half minute after an impact.
#pragma once
#include <optional>

#include "hub/motion/activity/rhythmic_motion.h"
#include "hub/motion/fall/reports.h"

struct ImpactPeak {
  u64 time = 0;
  float magnitude = 0;  // in g
};
struct Jolt {
  u64 time = 0, peak_time = 0;
  float jump = 0;  // change between two samples in g
};

// Movement around an impact. The state machines for falls on foot and for falls from a bicycle evaluate it.
struct ImpactHistory {
  QVRRingBuffer<ImpactPeak, 10> peaks;
  QVRRingBuffer<Jolt, 15> jolts;
  QVRRhythmicMotionListener rhythm;
};

struct EventWindow {
  enum Flags : u8 { kNone = 1, kRegularRotations = 2, kUprightRotations = 5 };
  u64 start = ~u64{0}, end = ~u64{0};
  u8 flags = kNone;
};

class PostImpactMonitor {
 public:
  explicit PostImpactMonitor(const ImpactHistory& history) : history_(history) {}

  void start(u64 impact, u8 operatingMode);

  // Results about how still the wearer lies, from windows of a second each.
  struct Stillness {
    u64 time;
    u32 still_run;               // longest sequence of windows in which the wearer lies still
    u32 quiet_total, quiet_run;  // with stricter limits: total number of windows, and longest sequence
  };
  struct Window {
    Stillness stillness;
    bool can_evaluate;  // the first ten seconds after the impact are complete
    bool gets_up, is_active;
  };
  // Takes the acceleration in g, 100 times a second.
  std::optional<Window> add(Vector3 acceleration, u64 time);  // returns a result every second
  void add_motion(Vector3 acceleration, float tilt);
  void add_rotation_variation(float turning, u64 time);
  bool add_steps(u32 count, u64 time);  // returns whether the wearer walks
  void add_events(const EventWindow& window);

  // These functions return results for the two decisions of FallAlertStateMachine: the early evaluation ten seconds
  // after the impact, and the later decision whether to send an alert.
  float autocorrelation_peak(u32 i) const { return readings_[i]; }
  s32 peakCount() const { return peak_count_; }
  float peakIrregularity() const { return peak_irregularity_; }
  bool is_off_wrist() const;  // whether the watch moves too little to be on a wrist
  const EventWindow& events() const { return events_; }
  // Returns the number of jolts since the impact; -1: not known yet.
  s32 jolt_count() const { return class25s_ >= 0 ? class25s_ : class10s_; }
  bool is_restless() const;  // whether there were more than three jolts since the impact, or three far apart

 private:
  struct WindowSums {
    s32 count = 0;
    float values = 0, squares = 0;

    void add(float value) {
      ++count;
      values += value;
      squares += value * value;
    }
    float mean() const { return count ? values / static_cast<float>(count) : 0; }
    float variance() const { return count ? squares / static_cast<float>(count) - mean() * mean() : 0; }
  };
  struct ConsecutiveWindowCount {
    u32 now = 0, longest = 0, total = 0;
    void add(bool holds) {
      now = holds ? now + 1 : 0;
      total += holds;
      longest = std::max(longest, now);
    }
  };

  bool has_elapsed_since_impact(u64 microseconds, u64 time) const { return time >= impact_ + microseconds; }
  void evaluate_peaks(u64 time);
  s32 count_jolts(u64 window, u64 offset, u64 now);
  void store_rhythm_values();
  Window close_window(u64 time);

  const ImpactHistory& history_;
  u64 impact_ = 0;
  u8 operating_mode_ = 0;

  WindowSums axes_[3], motion_, tilt_;
  ConsecutiveWindowCount quiet_, still_, getting_up_, active_;
  u32 step_updates_ = 0;
  bool walks_ = false;
  float readings_[3] = {-1, -1, -1};
  s32 peak_count_ = -1, class10s_ = -1, class25s_ = -1;
  float peak_irregularity_ = -1, jolt_spread_ = -1;
  EventWindow events_;
  QVRRingBuffer<float, 32> rotation_variations_;
};
