#include "hub/audio/amplifier/power.h"

#include <algorithm>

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

// Returns the states that the clients need, in the form of `states_`.
std::array<u32, AmplifierPower::kPartCount> AmplifierPower::needed_states() const {
  const u32 channels = channel_users_.bits();
  const bool is_used = channels || is_used_by_host;
  return {is_used, channels != 0, is_used || is_programming_, channels};
}

IoStatus AmplifierPower::update() {
  const std::array needed = needed_states();
  // Parts are switched off in the reverse order, beginning with the channels. But if the boost converter need not be
  // switched, its bypass is the first part in both directions.
  const bool is_reversed = states_[kBoost] != needed[kBoost];
  IoStatus status = IoStatus::ok;
  for (u32 i = 0; i < kPartCount; ++i) {
    const u32 part = is_reversed ? kPartCount - 1 - i : i;
    if (!needed[part] || restarting_ >> part & 1) status = first_failure(status, set_state(part, 0));
  }
  if (status == IoStatus::ok) restarting_ = 0;
  for (u32 part = 0; part < kPartCount && status == IoStatus::ok; ++part)
    status = set_state(part, needed[part]);
  if (status != IoStatus::ok) schedule_audio_node_retry();
  return status;
}

IoStatus AmplifierPower::set_state(u32 part, u32 state) {
  if (states_[part] == state) return IoStatus::ok;
  states_[part].reset();
  const IoStatus status = part == kBoostBypass      ? set_boost_bypass(state)
                          : part == kBoost          ? set_boost(state)
                          : part == kCommonCircuits ? set_common_circuits(state)
                                                    : set_channels(state);
  if (status == IoStatus::ok) states_[part] = state;
  return log_node_failure(FailureKind::call, kPartSwitchLogTexts[part][state != 0], status, "enable");
}

// After the chip's reset, only the common circuits are on. But if only the image has restarted, channels of its
// previous run can still be on, and the boost converter can have failed. It works again after its bypass has been off.
IoStatus AmplifierPower::reset() {
  global_enable_bits = channel_enable_bits = 0;
  has_sequence = false;
  states_ = {0, 0, 1, 0};
  restarting_ = 1 << kCommonCircuits;
  const IoStatus status = set_channels(0);
  return status == IoStatus::ok ? set_boost_bypass(false) : status;
}

IoStatus AmplifierPower::set_boost_bypass(bool on) {
  constexpr u32 kVoltageMask = 0x7F, kVoltage = 0x5F;
  if (on)
    if (const IoStatus status = change(kBoostVoltage, kVoltageMask, kVoltage); status != IoStatus::ok)
      return status;
  has_clock &= on;
  return change(amplifier::kBoostBypass, 1, on);
}

IoStatus AmplifierPower::set_boost(bool on) {
  const IoStatus status = write_global(kBoostBit, on);
  if (on && status == IoStatus::ok) boost_time_ = HMX_get_time();
  return status;
}

IoStatus AmplifierPower::set_common_circuits(bool on) {
  constexpr u32 kAllBits = kCommonCircuitEnableBits | kPowerUpSequenceBit;
  if (!on) return write_global(kAllBits, false);
  IoStatus status = write_global(has_sequence ? kAllBits : kCommonCircuitEnableBits, true);
  if (status == IoStatus::ok)
    status = has_sequence ? run_sequence() : calibration_.restore_common_circuit_settings();
  if (status != IoStatus::ok) ignore(write_global(kAllBits, false));
  return status;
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

// The serial port is started or stopped after everything else has been set.
IoStatus AmplifierPower::set_channels(u32 channels) {
  u32 bits = channels ? kSerialPortEnableBits : 0;
  for (u32 channel = 0; channel < std::size(kChannelEnableBits); ++channel)
    if (channels >> channel & 1) bits |= kChannelEnableBits[channel];
  const u32 before = channel_enable_bits & kSerialPortStartBit, start = channels ? kSerialPortStartBit : 0;
  const IoStatus status = write_channels(bits | before);
  return status == IoStatus::ok && before != start ? write_channels(bits | start) : status;
}

IoStatus AmplifierPower::write_global(u32 bits, bool on) {
  const u32 wanted = (global_enable_bits & ~bits) | (on ? bits : 0);
  const IoStatus status = write(kGlobalEnable, wanted);
  if (status == IoStatus::ok) global_enable_bits = wanted;
  return log_node_failure(FailureKind::call, "ret", status);
}

IoStatus AmplifierPower::write_channels(u32 bits) {
  const IoStatus status = write(kChannelEnable, bits);
  if (status == IoStatus::ok) channel_enable_bits = bits;
  return log_node_failure(FailureKind::call, "ret", status);
}

IoStatus AmplifierPower::enable_amp_hw(u32 channels, bool on) {
  IoStatus status = channel_users_.modifyRefCount(channels, on, [](u32) { return IoStatus::ok; });
  if (status != IoStatus::ok) return status;
  status = update();
  if (on && status != IoStatus::ok) ignore(enable_amp_hw(channels, false));
  return status;
}

IoStatus AmplifierPower::get_amp_hw_ready(u32 channels) {
  constexpr u64 kBoostTime = 2800, kMin = 500;  // in microseconds
  if (!channels || channels & ~channel_users_.bits())
    return log_node_failure(FailureKind::call, "kIOReturnUnsupported", IoStatus::unsupported);
  const u64 elapsed = HMX_get_time() - boost_time_;
  HMX_sleep_us(static_cast<u32>(std::max(kBoostTime - std::min(elapsed, kBoostTime), kMin)));
  return IoStatus::ok;
}

IoStatus AmplifierPower::enable_programming(bool on) {
  is_programming_ = on;
  return update();
}

IoStatus AmplifierPower::restart_common_circuits() {
  if (channel_users_.bits()) return IoStatus::ok;
  restarting_ |= 1 << kCommonCircuits;
  return update();
}

// The fault lasts until the bypass is switched off, so this is done even if the bypass is already off.
IoStatus AmplifierPower::restart_boost() {
  states_[kBoostBypass].reset();
  restarting_ |= 1 << kBoostBypass | 1 << kCommonCircuits;
  const IoStatus status = update();
  return log_node_failure(FailureKind::call,
                          restarting_ ? "setState(kCS35L92EventApSleep)" : "setState(kCS35L92EventApWake)",
                          status, "clear_interrupts");
}

// Switches the parts off in the order that the low-power mode needs, which differs from that of update(). The shared
// parts are switched off in any case, since they can be on after a restart of the chip that was not noticed.
IoStatus AmplifierPower::turn_off_all() {
  if (channel_users_.bits()) HMX_log(kLogDebug, "%s::%s Turning off Amplifier", kName, "_enableLowPowerMode");
  channel_users_ = {};
  is_used_by_host = false;
  for (const u32 part : {kBoostBypass, kCommonCircuits}) states_[part].reset();
  for (const u32 part : {kChannels, kBoost, kBoostBypass, kCommonCircuits})
    if (const IoStatus status = set_state(part, 0); status != IoStatus::ok) return status;
  return IoStatus::ok;
}
