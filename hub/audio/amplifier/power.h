// What of the amplifier is on. Its channels share the boost converter, the serial port and more; each part is on while
// somebody needs it. A part that does not go off when it should is tried again until it does.
#pragma once
#include "hub/audio/amplifier/calibration.h"
#include "hub/audio/drivers/use_count.h"

class AmplifierPower {
 public:
  enum Channels : u32 { kAmp1En = 1, kAmp2En = 2, kAmp12En = 3 };
  // In the order in which they are switched on. Channels are parts as well, by kTop + Channels.
  enum Part : u32 { kBypass, kBoost, kTop, kParts = kTop + kAmp12En + 1 };

  constexpr explicit AmplifierPower(const AmplifierCalibration& calibration) : calibration_(calibration) {}

  IoStatus enable_boost_bypass(bool on);
  IoStatus enable_boost(bool on);
  IoStatus configure_amp_top(bool on);
  IoStatus enable_amp(u32 channels, bool on);

  // All parts that their user needs, or none; the same ones are released. Then nothing that fails keeps another on.
  IoStatus enable(std::span<const u32> parts);
  IoStatus release(std::span<const u32> parts);

  IoStatus enable_amp_hw(u32 channels, bool on);
  IoStatus get_amp_hw_ready(u32 channels);  // waits until they can play
  IoStatus turn_off();                      // whoever needs what
  IoStatus restart_top();           // so that it runs its sequence; unless somebody plays: then the next time
  IoStatus switch_shared(bool on);  // for all who use it; off and on again it forgets a fault

  void retry();           // what was left on or off
  IoStatus tell_again();  // all of it, to a chip that has forgotten everything

  bool is_top_on() const { return top_; }

  u32 global_enable = 0, channel_enable = 0;  // as the chip was told
  bool has_sequence = false;                  // its own, which it runs whenever its top is switched on
  bool has_clock = false;                     // which it has to find again after the bypass was off

 private:
  IoStatus enable(u32 part, bool on);
  IoStatus switch_bypass(bool on);
  IoStatus write_global(u32 bits, bool on);
  IoStatus write_channels(bool is_started);
  IoStatus switch_top(bool on);
  IoStatus run_sequence();
  void leave_rest();
  IoStatus release_rest();

  const AmplifierCalibration& calibration_;
  UseCount bypass_, boost_, port_, channels_[2];
  UseCount top_{1};  // it is on after a reset
  u64 boost_time_ = 0;

  std::array<u32, kParts> unreleased_{};  // how often
  bool has_rest_ = false;                 // to be tried again
};
