// Limits how often a kelsund chip that fails is restarted. Each restart also resets the optical front end, which could
// never measure beside a defective chip otherwise.
//
// The first restart is always allowed. If it has not helped, the chip may be restarted again after each pause. After
// some attempts, the chip is defective and is left alone.
#pragma once
#include "common/types.h"

class KelsundRestartLimit {
 public:
  bool allows_restart(bool is_after_pause) const {
    return !failed_starts_ || (is_after_pause && !is_defective());
  }
  bool is_defective() const { return failed_starts_ >= kMaxFailedStarts; }
  void count_restart() { ++failed_starts_; }
  void on_set_up() { failed_starts_ = 0; }  // called when the chip has accepted its settings

 private:
  static constexpr u32 kMaxFailedStarts = 3;
  u32 failed_starts_ = 0;  // number of restarts since the chip was last set up
};
