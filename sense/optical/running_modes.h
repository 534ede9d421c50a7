// Follows which modes run, and determines when the frame numbers restart.
#pragma once
#include "sense/optical/arbiter.h"
#include "sense/optical/frame.h"

class RunningOpticalModes {
 public:
  // Must be called with the status of each frame. Returns whether the frame numbers for the host restart: this happens
  // when a mode begins while no other device's mode continues.
  bool update(u32 status) {
    const u32 begins = running_modes_after_frame(0, status), others = modes_ & ~begins;
    modes_ = running_modes_after_frame(modes_, status);
    if (!begins || modes_ != begins) return false;
    // If another mode ends with this frame, its algorithm would take a new number for a gap.
    if (!others) hw_arbiter_clear_all();
    return true;
  }
  bool has_heart_rate() const { return modes_ & kFrameStartsHeartRateMode; }

 private:
  u32 modes_ = 0;  // see running_modes_after_frame()
};
