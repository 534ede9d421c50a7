#include "soc/hub/microphone.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "chip/hub.h"

namespace soc {
namespace {

enum ClockRegister : u64 {
  kReference = 0x35020,
  kClockDoubler = 0x3502C,
  kDivider = 0x3980C,
  kSource = 0x39810
};
constexpr u64 kOutputClockRegisters[] = {0x39824, 0x39828, 0x39834}, kPowerDomains[] = {0x88040, 0x88088},
              kClockGateOffset = 0x500;
// Field that selects the source of an output's clock. 0 selects the divider as the source of the first two outputs, and
// the second output as the source of the third one.
constexpr u64 kOutputSourceMask = 3 << 24;
constexpr u64 kClockEnabledBit = 1u << 31, kDividerEnabledBit = 1 << 19;
constexpr u64 kCrystalFrequency = 24'000'000,
              kReferenceFrequencies[16] = {48'000'000, 168'000'000, 84'000'000, 24'000'000};

enum InterfaceRegister : u64 {
  kSampleShift = 0x08,
  kFlush = 0x0C,
  kControl = 0x10,
  kChannels = 0x14,
  kStatus = 0x18,
  kReset = 0x24,
  kReceiveControl = 0x80
};
constexpr u32 kFlushBit = 1 << 1, kResetBit = 1 << 0, kStartBit = 1 << 0, kRunningBit = 1 << 28;
constexpr u32 kFirstChannelBit = 1 << 4, kForwardToShimBit = 1 << 5;
constexpr u32 kMicrophonePins[] = {41, 42};  // clock and data
constexpr u64 kTwoByteWidthCode = 1;

}  // namespace

Sound tone(double frequency, double loudness) {
  return [=](double seconds) { return loudness * std::sin(2 * std::numbers::pi * frequency * seconds); };
}

Microphone::Microphone(Chip& chip, Shim& shim, const Pins& pins)
    : chip_(chip),
      shim_(shim),
      pins_(pins),
      output_{
          .unit = 2, .rate = 16'000, .next_unit = [this](std::span<u8> unit) { return write_sample(unit); }} {
  const auto supply = [](u64 clock) -> PowerSupply { return {kPowerDomains[1], clock}; };
  chip.add_device(chip::kMicrophoneInterfaceAddress, chip::kMicrophoneInterfaceSize, interface_,
                  supply(kOutputClockRegisters[2]));
  chip.add_device(chip::kDecimatorAddress, chip::kDecimatorSize, decimator_,
                  supply(kOutputClockRegisters[0]));
  shim.connect(Shim::receive, chip::kMicrophoneShimChannel, output_);
}

u64 Microphone::power(u64 offset) const { return chip_.power_manager.get(offset); }

u64 Microphone::clock_frequency() const {
  const auto is_on = [this](u64 offset) {
    return power(offset) & kClockEnabledBit && !(power(offset) & kOutputSourceMask);
  };
  const auto is_powered = [this](u64 offset) {
    return PowerManager::PowerState{static_cast<u32>(power(offset))}.actual == 15;
  };
  if (!std::ranges::all_of(kOutputClockRegisters, is_on) || !std::ranges::all_of(kPowerDomains, is_powered))
    return 0;
  if (!(chip_.window("always-on control").get(kClockGateOffset) & 1)) return 0;
  const u64 divider = power(kDivider) & 0x3FF;
  if (!divider || !(power(kDivider) & kDividerEnabledBit)) return 0;
  const bool source_runs =
      is_clocked_by_crystal() ? has_crystal : (power(kReference) & kClockEnabledBit) != 0;
  if (!source_runs || !(power(kClockDoubler) & kClockEnabledBit)) return 0;
  const u64 source =
      is_clocked_by_crystal() ? kCrystalFrequency : kReferenceFrequencies[power(kReference) >> 24 & 15];
  return 2 * source / divider;
}

u64 Microphone::sample_rate() const { return clock_frequency() / decimator_.ratio(); }
bool Microphone::is_clocked_by_crystal() const { return !(power(kSource) >> 24 & 1); }

bool Microphone::is_connected() const {
  return std::ranges::all_of(kMicrophonePins, [this](u32 pin) { return pins_.function_of(pin) == 1; }) &&
         interface_.get(kControl) & kFirstChannelBit && interface_.get(kReceiveControl) & kForwardToShimBit &&
         shim_.transfer(Shim::receive, chip::kMicrophoneShimChannel).width == kTwoByteWidthCode;
}

// Returns the next sample of the interface. The decimator's samples have 32 bits; the interface shifts them and uses
// the lower half.
s16 Microphone::next_sample() {
  if (samples) return samples();
  if (!sound) return 0;
  const double rate = static_cast<double>(output_.rate * decimator_.ratio());
  const double sample = decimator_.next(
      [&] { return std::clamp(sound(started_ + static_cast<double>(cycles_++) / rate), -1.0, 1.0); });
  constexpr u32 kUpperHalf = 16;
  const s64 word = std::lround(32767 * std::clamp(sample, -1.0, 1.0)) << kUpperHalf;
  return static_cast<s16>(word >> (interface_.get(kSampleShift) >> 8 & 0x1F));
}

bool Microphone::write_sample(std::span<u8> unit) {
  if (!(interface_.get(kStatus) & kRunningBit) || !clock_frequency() || !is_connected()) return false;
  const s16 sample = next_sample();
  recorded_samples.push_back(sample);
  unit[0] = static_cast<u8>(sample);
  unit[1] = static_cast<u8>(sample >> 8);
  return true;
}

void Microphone::Interface::power_off() {
  clear();
  set(kChannels, 1 << 16);
}

void Microphone::Interface::write(u64 offset, int width, u64 value) {
  if (offset == kFlush) value &= ~u64{kFlushBit};
  if (offset == kReset) {
    value &= ~u64{kResetBit};
    set(kStatus, 0);
  }
  const bool is_running = get(kStatus) & kRunningBit, runs = value & kStartBit;
  if (offset == kControl && !microphone_.is_stuck && runs != is_running) {
    microphone_.shim_.transfer_until_now();
    set(kStatus, runs ? kRunningBit : 0);
    if (const u64 rate = microphone_.sample_rate()) microphone_.output_.rate = rate;
    microphone_.shim_.connect(Shim::receive, chip::kMicrophoneShimChannel, microphone_.output_);
    microphone_.started_ = static_cast<double>(microphone_.chip_.now()) / static_cast<double>(kSecond);
    microphone_.cycles_ = 0;
    microphone_.decimator_.load_coefficients();
  }
  RegisterStorage::write(offset, width, value);
}

}  // namespace soc
