// Controls the microphone's clock and the DMA shim's FIFO for its samples.
#pragma once
#include "hub/audio/drivers/pdm_stream.h"
#include "hub/audio/microphone/settings.h"

class MicrophoneHardware {
 public:
  // Changes the microphone's clock; a frequency of 0 switches it off. To change the frequency, the clock is stopped and
  // started again, so the samples have to be stopped first. If the clock cannot be started again, it stays off.
  IoStatus change_clock(const ClockSettings& wanted);
  const ClockSettings& clock_settings() const { return clock_; }
  u64 clock_start_time() const { return clock_started_; }

  IoStatus start_samples(const MicrophoneSettings& settings, const DecimatorFilter& filter, u32 rate);
  IoStatus stop_samples();  // continues after a failure, to switch off as much as possible
  bool provides_samples() const { return provides_samples_; }

 private:
  IoStatus configure_clock(const ClockSettings& wanted);
  IoStatus start_clock();
  IoStatus stop_clock();
  IoStatus configure_samples(const MicrophoneSettings& settings, const DecimatorFilter& filter, u32 rate);

  PDMStream stream_;
  UseFlag shim_;
  ClockSettings clock_;
  u64 clock_started_ = 0;
  bool is_left_on_ = false;  // the last stop has left a part of the hardware on
  bool provides_samples_ = false;
};
