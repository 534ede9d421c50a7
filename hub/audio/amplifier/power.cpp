#include "hub/audio/amplifier/power.h"

#include <algorithm>
#include <utility>

#include "hub/audio/amplifier/registers.h"
#include "hub/audio/failure.h"
#include "hub/audio/service.h"
#include "hub/framework/log.h"
#include "hub/framework/sleep.h"

using namespace amplifier;

namespace {
// Bits of kGlobalEnable
constexpr u32 kCommonCircuitEnableBits = 0x1D, kPowerUpSequenceBit = 1 << 5, kBoostBit = 1 << 1;
// Bits of kChannelEnable
constexpr u32 kSerialPortEnableBits = 0x4100, kSerialPortStartBit = 1, kChannelEnableBits[] = {0x02, 0xC4};

// Texts for the log
constexpr const char* kPartSwitchLogTexts[][2] = {
    {"_enableBoostBypass(false)", "_enableBoostBypass(true)"},
    {"_enableBoost(false)", "_enableBoost(true)"},
    {"_configureAmpTop(false)", "_configureAmpTop(true)"},
    {"_enableAmp(inAmpEn, false)", "_enableAmp(inAmpEn, true)"},
};
}  // namespace

IoStatus AmplifierPower::enable(u32 part, bool on) {
  const IoStatus status = part == kBoostBypass      ? enable_boost_bypass(on)
                          : part == kBoost          ? enable_boost(on)
                          : part == kCommonCircuits ? enable_common_circuits(on)
                                                    : enable_amp(part - kCommonCircuits, on);
  return log_node_failure(FailureKind::call,
                          kPartSwitchLogTexts[std::min<u64>(part, std::size(kPartSwitchLogTexts) - 1)][on],
                          status);
}

IoStatus AmplifierPower::enable(std::span<const u32> parts) {
  retry_failed_operations();
  for (u64 i = 0; i < parts.size(); ++i)
    if (const IoStatus status = enable(parts[i], true); status != IoStatus::ok) {
      ignore(release(parts.first(i)));
      return status;
    }
  return IoStatus::ok;
}

// Releases the parts in reverse order. If a part is already off, stops and returns `underrun`.
IoStatus AmplifierPower::release(std::span<const u32> parts) {
  IoStatus status = IoStatus::ok;
  for (u64 i = parts.size(); i-- > 0;) {
    const IoStatus released = enable(parts[i], false);
    if (released == IoStatus::underrun) return released;
    status = first_failure(status, released);
    if (released == IoStatus::ok) continue;
    ++unreleased_[parts[i]];
    schedule_retry();
  }
  return status;
}

void AmplifierPower::schedule_retry() {
  has_failed_operations_ = true;
  schedule_audio_node_retry();
}

void AmplifierPower::retry_failed_operations() {
  if (std::exchange(has_failed_operations_, false) && retry_failed_releases() != IoStatus::ok)
    schedule_retry();
}

// Repeats failed releases. Then writes all registers again, since a part's state can differ from its use count after
// another operation has failed halfway.
IoStatus AmplifierPower::retry_failed_releases() {
  for (u32 part = kPartCount; part-- > 0;)
    for (; unreleased_[part]; --unreleased_[part])
      if (const IoStatus status = enable(part, false); status != IoStatus::ok) return status;
  IoStatus status = write_channels(port_);
  if (status == IoStatus::ok)
    status = write_global(
        (boost_ ? 0 : kBoostBit) | (common_circuits_ ? 0 : kCommonCircuitEnableBits | kPowerUpSequenceBit),
        false);
  if (status == IoStatus::ok && bypass_) status = set_boost_bypass(true);
  return status == IoStatus::ok && common_circuits_ && !(global_enable_bits & kCommonCircuitEnableBits)
             ? set_common_circuit_power(true)
             : status;
}

IoStatus AmplifierPower::restore_settings() {
  has_sequence = has_clock = false;
  IoStatus status = write_global(kPowerUpSequenceBit, false);
  if (status == IoStatus::ok && bypass_) status = set_boost_bypass(true);
  if (status == IoStatus::ok && common_circuits_) status = calibration_.restore_common_circuit_settings();
  return status == IoStatus::ok ? write_channels(port_) : status;
}

IoStatus AmplifierPower::enable_boost_bypass(bool on) {
  return bypass_.modifyRefCountAndCb(on, [this](bool on) { return set_boost_bypass(on); });
}

IoStatus AmplifierPower::set_boost_bypass(bool on) {
  constexpr u32 kVoltageMask = 0x7F, kVoltage = 0x5F;
  if (on)
    if (const IoStatus status = change(kBoostVoltage, kVoltageMask, kVoltage); status != IoStatus::ok)
      return status;
  has_clock &= on;
  return change(amplifier::kBoostBypass, 1, on);
}

IoStatus AmplifierPower::enable_shared_circuits(bool on) {
  IoStatus status = bypass_ ? set_boost_bypass(on) : IoStatus::ok;
  if (status == IoStatus::ok && common_circuits_) status = set_common_circuit_power(on);
  if (status != IoStatus::ok) schedule_retry();
  return status;
}

IoStatus AmplifierPower::write_global(u32 bits, bool on) {
  const u32 wanted = (global_enable_bits & ~bits) | (on ? bits : 0);
  const IoStatus status = write(kGlobalEnable, wanted);
  if (status == IoStatus::ok) global_enable_bits = wanted;
  return log_node_failure(FailureKind::call, "ret", status);
}

IoStatus AmplifierPower::enable_boost(bool on) {
  return boost_.modifyRefCountAndCb(on, [this](bool on) {
    const IoStatus status = write_global(kBoostBit, on);
    if (on && status == IoStatus::ok) boost_time_ = HMX_get_time();
    return status;
  });
}

// Acquires or releases the chip's shared block, which both channels use. If the block's last restart has failed,
// it can be off although it has users. It is then switched on first.
IoStatus AmplifierPower::enable_common_circuits(bool on) {
  if (on && common_circuits_ && !(global_enable_bits & kCommonCircuitEnableBits))
    if (const IoStatus status = set_common_circuit_power(true); status != IoStatus::ok) return status;
  return common_circuits_.modifyRefCountAndCb(on, [this](bool on) { return set_common_circuit_power(on); });
}

IoStatus AmplifierPower::set_common_circuit_power(bool on) {
  if (!on) return write_global(kCommonCircuitEnableBits | kPowerUpSequenceBit, false);
  IoStatus status = write_global(
      has_sequence ? kCommonCircuitEnableBits | kPowerUpSequenceBit : kCommonCircuitEnableBits, true);
  if (status == IoStatus::ok)
    status = has_sequence ? run_sequence() : calibration_.restore_common_circuit_settings();
  if (status != IoStatus::ok &&
      write_global(kCommonCircuitEnableBits | kPowerUpSequenceBit, false) != IoStatus::ok)
    schedule_retry();
  return status;
}

IoStatus AmplifierPower::restart_common_circuits() {
  if (!common_circuits_ || port_) return IoStatus::ok;
  const IoStatus status = set_common_circuit_power(false);
  return status == IoStatus::ok ? set_common_circuit_power(true) : status;
}

// Waits for the end of the chip's stored sequence. The sequence changes calibration registers, so these are written
// again.
IoStatus AmplifierPower::run_sequence() {
  constexpr u32 kDone = 1 << 6, kPause = 50;
  constexpr int kMaxReads = 10;
  for (int reads = 0; reads < kMaxReads; ++reads) {
    u32 word = 0;
    if (read(kPowerUpSequenceStatus, word) == IoStatus::ok && word & kDone) {
      const IoStatus status = calibration_.restore_common_circuit_settings();
      if (status == IoStatus::ok)
        HMX_log(kLogDebug, "%s::%s Amptop Config Complete", kName, "_configureAmpTop");
      return status;
    }
    HMX_sleep_us(kPause);
  }
  return log_node_failure(IoStatus::no_mapping);
}

IoStatus AmplifierPower::write_channels(bool is_started) {
  u32 wanted = (port_ ? kSerialPortEnableBits : 0) | (is_started ? kSerialPortStartBit : 0);
  for (u32 channel = 0; channel < std::size(kChannelEnableBits); ++channel)
    if (channels_[channel]) wanted |= kChannelEnableBits[channel];
  const IoStatus status = write(kChannelEnable, wanted);
  if (status == IoStatus::ok) channel_enable_bits = wanted;
  return log_node_failure(FailureKind::call, "ret", status);
}

// The serial port is started after everything else has been set.
IoStatus AmplifierPower::enable_amp(u32 channels, bool on) {
  const UserCount before[] = {port_, channels_[0], channels_[1]};
  const bool was_started = port_;
  bool has_changed = false;
  const auto note_change = [&](bool) {
    has_changed = true;
    return IoStatus::ok;
  };
  const auto count = [&](UserCount& users) { return users.modifyRefCountAndCb(on, note_change); };
  IoStatus status = count(port_);
  for (u32 channel = 0; channel < std::size(channels_); ++channel)
    if (channels >> channel & 1 && status == IoStatus::ok) status = count(channels_[channel]);
  const bool are_users_counted = status == IoStatus::ok;
  if (are_users_counted && has_changed) status = write_channels(was_started);
  if (status == IoStatus::ok && was_started != port_) status = write_channels(on);
  if (status == IoStatus::ok) return status;
  port_ = before[0];
  channels_[0] = before[1];
  channels_[1] = before[2];
  if (are_users_counted && write_channels(was_started) != IoStatus::ok) schedule_retry();
  return status;
}

IoStatus AmplifierPower::enable_amp_hw(u32 channels, bool on) {
  const u32 parts[] = {kBoostBypass, kBoost, kCommonCircuits, kCommonCircuits + channels};
  return on ? enable(parts) : release(parts);
}

IoStatus AmplifierPower::get_amp_hw_ready(u32 channels) {
  constexpr u64 kBoostTime = 2800, kMin = 500;  // in microseconds
  const bool is_on = channels && channels <= kAmp12En && boost_ && common_circuits_ && port_ &&
                     (!(channels & kAmp1En) || channels_[0]) && (!(channels & kAmp2En) || channels_[1]);
  if (!is_on) return log_node_failure(FailureKind::call, "kIOReturnUnsupported", IoStatus::unsupported);
  const u64 elapsed = HMX_get_time() - boost_time_;
  HMX_sleep_us(static_cast<u32>(std::max(kBoostTime - std::min(elapsed, kBoostTime), kMin)));
  return IoStatus::ok;
}

IoStatus AmplifierPower::turn_off_all() {
  const bool is_on = boost_ || port_ || channels_[0] || channels_[1];
  if (is_on) HMX_log(kLogDebug, "%s::%s Turning off Amplifier", kName, "_enableLowPowerMode");
  boost_ = port_ = channels_[0] = channels_[1] = UserCount(is_on);
  bypass_ = common_circuits_ = UserCount(1);
  unreleased_ = {};
  has_failed_operations_ = false;
  constexpr u32 kOrder[] = {u32{kCommonCircuits} + kAmp12En, kBoost, kBoostBypass, kCommonCircuits};
  for (const u32 part : std::span(kOrder).subspan(is_on ? 0 : 2))
    if (const IoStatus status = enable(part, false); status != IoStatus::ok) return status;
  return IoStatus::ok;
}
