// What of the amplifier is on. Its channels share the boost converter, the serial port and more; each part is on while
// somebody needs it.
#pragma once
#include "hub/audio/amplifier/calibration.h"
#include "hub/audio/drivers/use_count.h"

class AmplifierPower {
 public:
  enum Channels : u32 { kAmp1En = 1, kAmp2En = 2, kAmp12En = 3 };

  constexpr explicit AmplifierPower(const AmplifierCalibration& calibration) : calibration_(calibration) {}

  IoStatus enableBoostBypass(bool on);
  IoStatus enableBoost(bool on);
  IoStatus configureAmpTop(bool on);
  IoStatus enableAmp(u32 channels, bool on);

  IoStatus restart_top();  // so that it runs its sequence; unless somebody plays: then the next time

  IoStatus enableAmpHW(u32 channels, bool on);  // all that they need, or nothing
  IoStatus getAmpHWReady(u32 channels);         // waits until they can play
  IoStatus turn_off();                          // whoever needs what

  bool is_top_on() const { return top_; }
  bool is_first_on() const { return channels_[0]; }

  u32 global_enable = 0, channel_enable = 0;  // as the chip was told
  bool has_sequence = false;                  // its own, which it runs whenever its top is switched on

 private:
  IoStatus write_global(u32 bits, bool on);
  IoStatus switch_top(bool on);
  IoStatus run_sequence();

  const AmplifierCalibration& calibration_;
  UseCount bypass_, boost_, port_, channels_[2];
  UseCount top_{1};  // it is on after a reset
  u64 boost_time_ = 0;
};
