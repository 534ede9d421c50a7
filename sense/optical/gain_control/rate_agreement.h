// All green measurements run at one rate. Where their algorithms allow several, each measurement looks for the lowest that
// is good enough for it, and the highest of these is taken for all. Those that are led wait for it.
#pragma once
#include "sense/optical/gain_control/channel.h"

class RateAgreement {
 public:
  void begin(std::span<AgcChannel> channels);          // whenever their settings have changed
  bool step(std::span<AgcChannel> channels);           // after each frame; true: some have another state
  void hold(std::span<AgcChannel> channels, bool on);  // those that are led
  // Those that look for a rate.
  bool are_in(std::span<const AgcChannel> channels, AgcChannelState state) const;
  void set_state(std::span<AgcChannel> channels, AgcChannelState state);
  void take_highest(u64 measurements, std::span<AgcChannel> channels);  // of the rates that they have found
  u16 rate() const { return rate_; }

 private:
  u64 searching_ = 0, led_ = 0;  // a bit for each of them
  u16 rate_ = 256;
};
