// The microphone as its node drives it: it has a clock, and its samples wait in a FIFO of the DMA shim.
#pragma once
#include "hub/audio/drivers/pdm_stream.h"
#include "hub/audio/microphone/settings.h"

class MicrophoneHardware {
 public:
  // Without a frequency it is off. Another frequency stops it for a moment, and the samples have to be off before. If it fails
  // there, no clock is left on.
  IoStatus change_clock(const ClockSettings& wanted);
  const ClockSettings& clock() const { return clock_; }
  u64 clock_started() const { return clock_started_; }

  IoStatus start_samples(const MicrophoneSettings& settings, const DecimatorFilter& filter, u32 rate);
  IoStatus stop_samples();  // in any case
  bool gives_samples() const { return gives_samples_; }

 private:
  IoStatus configure_clock(const ClockSettings& wanted);
  IoStatus start_clock();
  IoStatus stop_clock();
  IoStatus configure_samples(const MicrophoneSettings& settings, const DecimatorFilter& filter, u32 rate);

  PDMStream stream_;
  Use shim_;
  ClockSettings clock_;
  u64 clock_started_ = 0;
  bool is_left_on_ = false;  // by the last stop, in part
  bool gives_samples_ = false;
};
