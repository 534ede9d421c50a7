// Power of the amplifier chip's parts. The clients' needs determine which parts are on: update() compares them with the
// state of each part, and switches the parts that differ. The same function thus performs a change, repeats it after a
// failure, and restores the power after a reset of the chip.
#pragma once
#include <optional>

#include "hub/audio/amplifier/calibration.h"
#include "hub/audio/drivers/use_count.h"

class AmplifierPower {
 public:
  enum Channels : u32 { kAmp1En = 1, kAmp2En = 2, kAmp12En = 3 };

  constexpr explicit AmplifierPower(const AmplifierCalibration& calibration) : calibration_(calibration) {}

  // Switches the parts that are not in the needed state. If one of them cannot be switched, schedules another attempt.
  IoStatus update();

  // Adds or removes a user of the channels. If the channels cannot be switched on, the user is removed again.
  IoStatus enable_amp_hw(u32 channels, bool on);
  IoStatus get_amp_hw_ready(u32 channels);  // waits until the channels can play
  IoStatus enable_programming(bool on);     // keeps the parts on that are needed to write the chip's memory
  IoStatus turn_off_all();                  // switches all parts off, even if they have users
  IoStatus reset();                         // call after a reset of the chip, before update()

  // Switches the common circuits off and on, because only then does the chip run its stored register sequence. Has no
  // effect while a channel plays.
  IoStatus restart_common_circuits();
  // Switches the boost converter's bypass and the common circuits off and on, which clears a fault of the converter.
  IoStatus restart_boost();

  bool are_common_circuits_on() const { return states_[kCommonCircuits] == 1; }

  u32 global_enable_bits = 0, channel_enable_bits = 0;  // last values written to the chip
  bool is_used_by_host = true;  // while the host is awake, it can trigger the chip directly
  bool has_sequence = false;    // whether the chip has a stored register sequence
  bool has_clock = false;  // whether the chip's clock is locked; lost when the boost bypass is switched off

 private:
  // The chip's parts, in the order in which they are switched on. The channels share the other parts.
  enum Part : u32 { kBoostBypass, kBoost, kCommonCircuits, kChannels, kPartCount };

  std::array<u32, kPartCount> needed_states() const;
  IoStatus set_state(u32 part, u32 state);
  IoStatus set_boost_bypass(bool on);
  IoStatus set_boost(bool on);
  IoStatus set_common_circuits(bool on);
  IoStatus set_channels(u32 channels);
  IoStatus run_sequence();
  IoStatus write_global(u32 bits, bool on);
  IoStatus write_channels(u32 bits);

  const AmplifierCalibration& calibration_;
  PerBitUserCounts<2> channel_users_;
  bool is_programming_ = false;
  u32 restarting_ = 0;  // a bit for each part that has to be off for a moment, even if clients need it
  // 0 (off) or 1 (on), or for `kChannels`, a bit for each channel. Missing after a failed change.
  std::array<std::optional<u32>, kPartCount> states_{};
  u64 boost_time_ = 0;  // time at which the boost converter was switched on, in microseconds
};
