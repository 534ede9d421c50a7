// Decides when to switch on the gyroscope just to measure its bias: from time to time for some seconds, while the
// wearer rests and no other client uses the gyroscope. The bias is then known when a client needs it.
#pragma once
#include "common/types.h"

class ProactiveBiasEstimation {
 public:
  enum Event : u8 { kNone = 0, kConverged = 1, kStarted = 2, kAtRest = 3, kMoved = 4, kTimedOut = 5 };

  void set_pause_duration(u16 seconds) { pause_ = seconds == 0xFFFF ? ~u64{0} : seconds * u64{1'000'000}; }
  // Must be called when the bias has been measured at rest, so that the gyroscope can be switched off.
  void on_bias_measured_at_rest() { is_at_rest_ = true; }

  void update(u32 activity, bool is_used, u64 now);
  bool is_on() const { return is_on_; }
  bool has_rested_long() const { return is_resting_long_; }
  // If the gyroscope was switched off since the last call, returns the reason, otherwise kNone.
  Event pop_event();

 private:
  void update_rest_time(bool is_resting, u64 now);
  Event get_stop_reason(bool is_resting, u64 now) const;

  u64 pause_ = 900'000'000;
  u64 enabled_at_ = 0, resting_since_ = 0;
  bool is_on_ = false, is_at_rest_ = false, is_resting_long_ = false;
  Event event_ = kNone;
};
