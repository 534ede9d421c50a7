// Power of the amplifier chip's parts. Both channels share the common circuits, the serial port, the boost converter
// and its bypass. Each part is on while it has users. If switching a part off fails, the attempt is repeated until it
// succeeds.
#pragma once
#include "hub/audio/amplifier/calibration.h"
#include "hub/audio/drivers/use_count.h"

class AmplifierPower {
 public:
  enum Channels : u32 { kAmp1En = 1, kAmp2En = 2, kAmp12En = 3 };
  // The parts in the order in which they are switched on. The channels follow `kCommonCircuits`: for example,
  // kCommonCircuits + kAmp1En is the first channel, and kCommonCircuits + kAmp12En stands for both.
  enum ChipPart : u32 { kBoostBypass, kBoost, kCommonCircuits, kPartCount = kCommonCircuits + kAmp12En + 1 };

  constexpr explicit AmplifierPower(const AmplifierCalibration& calibration) : calibration_(calibration) {}

  IoStatus enable_boost_bypass(bool on);
  IoStatus enable_boost(bool on);
  IoStatus enable_common_circuits(bool on);
  IoStatus enable_amp(u32 channels, bool on);

  // enable() switches all parts on, or none if one fails. release() ends the use of parts that enable() has switched
  // on. If one of them cannot be switched off, the others are released nevertheless, and retry_failed_operations()
  // repeats the failed attempt.
  IoStatus enable(std::span<const u32> parts);
  IoStatus release(std::span<const u32> parts);

  IoStatus enable_amp_hw(u32 channels, bool on);
  IoStatus get_amp_hw_ready(u32 channels);  // waits until the channels can play
  IoStatus turn_off_all();                  // switches all parts off, even if they have users
  // Switches the common circuits off and on, because only then does the chip run its stored register sequence. Has no
  // effect while a channel plays.
  IoStatus restart_common_circuits();
  // Switches the boost converter's bypass and the common circuits if they have users. Switching them off and on clears
  // a fault of the boost converter.
  IoStatus enable_shared_circuits(bool on);

  void retry_failed_operations();  // repeats operations that have failed
  IoStatus restore_settings();     // writes all settings again after the chip has lost them

  bool are_common_circuits_on() const { return common_circuits_; }

  u32 global_enable_bits = 0, channel_enable_bits = 0;  // last values written to the chip
  bool has_sequence = false;                            // whether the chip has a stored register sequence
  bool has_clock = false;  // whether the chip's clock is locked; lost when the boost bypass is switched off

 private:
  IoStatus enable(u32 part, bool on);
  IoStatus set_boost_bypass(bool on);
  IoStatus write_global(u32 bits, bool on);
  IoStatus write_channels(bool is_started);
  IoStatus set_common_circuit_power(bool on);
  IoStatus run_sequence();
  void schedule_retry();
  IoStatus retry_failed_releases();

  const AmplifierCalibration& calibration_;
  UserCount bypass_, boost_, port_, channels_[2];
  // Number of users of the chip's shared block; starts at 1, because the block is on after a reset.
  UserCount common_circuits_{1};
  u64 boost_time_ = 0;

  std::array<u32, kPartCount> unreleased_{};  // number of releases of each part that must be repeated
  bool has_failed_operations_ = false;        // whether retry_failed_operations() has something to repeat
};
