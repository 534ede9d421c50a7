#include "hub/audio/amplifier/power.h"

#include <algorithm>

#include "hub/audio/amplifier/registers.h"
#include "hub/audio/drivers/in_order.h"
#include "hub/framework/log.h"
#include "hub/framework/sleep.h"
#include "hub/framework/time.h"

using namespace amplifier;

namespace {
constexpr u32 kTop = 0x1D, kTopSequence = 1 << 5, kBoost = 1 << 1;              // of kGlobalEnable
constexpr u32 kPort = 0x4100, kPortStarted = 1, kChannelBits[] = {0x02, 0xC4};  // of kChannels
}  // namespace

IoStatus AmplifierPower::enableBoostBypass(bool on) {
  constexpr u32 kVoltageMask = 0x7F, kVoltage = 0x5F;
  return bypass_.modifyRefCount(on, [](bool on) {
    if (on)
      if (const IoStatus status = change(kBoostVoltage, kVoltageMask, kVoltage); status != IoStatus::ok)
        return status;
    return change(kBypass, 1, on);
  });
}

IoStatus AmplifierPower::write_global(u32 bits, bool on) {
  const u32 wanted = (global_enable & ~bits) | (on ? bits : 0);
  const IoStatus status = write(kGlobalEnable, wanted);
  if (status == IoStatus::ok) global_enable = wanted;
  return status;
}

IoStatus AmplifierPower::enableBoost(bool on) {
  return boost_.modifyRefCount(on, [this](bool on) {
    const IoStatus status = write_global(kBoost, on);
    if (on && status == IoStatus::ok) boost_time_ = HMX_get_time();
    return status;
  });
}

IoStatus AmplifierPower::configureAmpTop(bool on) {
  return top_.modifyRefCount(on, [this](bool on) { return switch_top(on); });
}

IoStatus AmplifierPower::switch_top(bool on) {
  if (!on) return write_global(kTop | kTopSequence, false);
  IoStatus status = write_global(has_sequence ? kTop | kTopSequence : kTop, true);
  if (status == IoStatus::ok && has_sequence) status = run_sequence();
  if (status != IoStatus::ok) ignore(write_global(kTop | kTopSequence, false));
  return status;
}

IoStatus AmplifierPower::restart_top() {
  if (!top_ || port_) return IoStatus::ok;
  const IoStatus status = switch_top(false);
  return status == IoStatus::ok ? switch_top(true) : status;
}

// What it has changed is told again.
IoStatus AmplifierPower::run_sequence() {
  constexpr u32 kDone = 1 << 6, kPause = 50;
  constexpr int kMostReads = 10;
  for (int reads = 0; reads < kMostReads; ++reads) {
    u32 word = 0;
    if (read(kSequenceStatus, word) == IoStatus::ok && word & kDone) {
      const IoStatus status = calibration_.configure_top();
      if (status == IoStatus::ok) HMX_log(kLogDebug, "%s::%s Amptop Config Complete", "CS35L92", __func__);
      return status;
    }
    HMX_sleep_us(kPause);
  }
  return HMX_failure(IoStatus::no_mapping);
}

// The port starts when everything else is set.
IoStatus AmplifierPower::enableAmp(u32 channels, bool on) {
  const UseCount before[] = {port_, channels_[0], channels_[1]};
  u32 changed = 0;
  const auto count = [&](UseCount& users, u32 bits) {
    return users.modifyRefCount(on, [&](bool) { return changed |= bits, IoStatus::ok; });
  };
  const auto write_bits = [&](u32 bits) {
    channel_enable = (channel_enable & ~bits) | (on ? bits : 0);
    return write(kChannels, channel_enable);
  };
  IoStatus status = count(port_, kPort);
  for (u32 channel = 0; channel < std::size(kChannelBits); ++channel)
    if (channels >> channel & 1 && status == IoStatus::ok)
      status = count(channels_[channel], kChannelBits[channel]);
  if (status == IoStatus::ok && changed) status = write_bits(changed);
  if (status == IoStatus::ok && changed & kPort) status = write_bits(kPortStarted);
  if (status == IoStatus::ok) return status;
  port_ = before[0], channels_[0] = before[1], channels_[1] = before[2];
  if (changed) ignore(read(kChannels, channel_enable));
  return status;
}

IoStatus AmplifierPower::enableAmpHW(u32 channels, bool on) {
  using Step = IoStatus (*)(AmplifierPower&, u32, bool);
  constexpr Step kSteps[] = {
      [](AmplifierPower& power, u32, bool on) { return power.enableBoostBypass(on); },
      [](AmplifierPower& power, u32, bool on) { return power.enableBoost(on); },
      [](AmplifierPower& power, u32, bool on) { return power.configureAmpTop(on); },
      [](AmplifierPower& power, u32 channels, bool on) { return power.enableAmp(channels, on); }};
  const IoStatus status =
      enable_in_order(std::size(kSteps), on, [&](u64 i, bool on) { return kSteps[i](*this, channels, on); });
  return status == IoStatus::ok ? status : HMX_failure(status);
}

IoStatus AmplifierPower::getAmpHWReady(u32 channels) {
  constexpr u64 kBoostTime = 2800, kLeast = 500;  // microseconds
  const bool is_on = channels && channels <= kAmp12En && boost_ && top_ && port_ &&
                     (!(channels & kAmp1En) || channels_[0]) && (!(channels & kAmp2En) || channels_[1]);
  if (!is_on) return HMX_failure(IoStatus::unsupported);
  const u64 elapsed = HMX_get_time() - boost_time_;
  HMX_sleep_us(static_cast<u32>(std::max(kBoostTime - std::min(elapsed, kBoostTime), kLeast)));
  return IoStatus::ok;
}

IoStatus AmplifierPower::turn_off() {
  if (boost_ || port_ || channels_[0] || channels_[1]) {
    HMX_log(kLogDebug, "%s::%s Turning off Amplifier", "CS35L92", "_enableLowPowerMode");
    boost_ = port_ = channels_[0] = channels_[1] = UseCount(1);
    if (const IoStatus status = enableAmp(kAmp12En, false); status != IoStatus::ok) return status;
    if (const IoStatus status = enableBoost(false); status != IoStatus::ok) return status;
  }
  bypass_ = top_ = UseCount(1);
  if (const IoStatus status = enableBoostBypass(false); status != IoStatus::ok) return status;
  return configureAmpTop(false);
}
