// Selects a common rate for all green measurements. Measurements that gain control adjusts (kAgcTuned) determine the
// lowest rate that is sufficient for them. The highest of these rates is used for all green measurements. Those that
// are not adjusted wait for the result. If the host fixes the gains instead, its settings determine the rate.
#pragma once
#include "sense/optical/gain_control/channel.h"

class CommonSampleRateSelector {
 public:
  void begin(std::span<AgcChannel> channels);  // called when the settings have changed
  // Called after each frame. Returns whether channels have changed their state.
  bool step(std::span<AgcChannel> channels, u64 time);
  // Holds or releases the measurements that wait for the result.
  void hold(std::span<AgcChannel> channels, bool on);
  // These functions apply to the measurements that take part in the selection.
  bool are_all_in_state(std::span<const AgcChannel> channels, AgcChannelState state) const;
  void set_state(std::span<AgcChannel> channels, AgcChannelState state);
  // Uses the highest of the determined rates.
  void select_highest_rate(u64 measurements, std::span<AgcChannel> channels);
  u16 rate() const { return rate_; }

 private:
  bool is_measured(const AgcChannel& channel) const;

  // Bit masks of measurements: `searching_` contains those that select the common rate, `adopting_` those that only
  // adopt it.
  u64 searching_ = 0, adopting_ = 0;
  static constexpr u16 kDefaultRate = 256;
  u16 rate_ = kDefaultRate;
  bool is_fixed_ = false;  // whether the host's settings have determined the rate
  u64 time_ = 0;           // time of the latest frame
};
