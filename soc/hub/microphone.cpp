#include "soc/hub/microphone.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "soc/hub/map.h"

namespace soc {
namespace {

enum ClockRegister : u64 { kReference = 0x35020, kDivider = 0x3980C, kSource = 0x39810 };
constexpr u64 kOutputs[] = {0x39824, 0x39828, 0x39834}, kDomains[] = {0x88040, 0x88088}, kGate = 0x500;
constexpr u64 kCrystal = 24'000'000, kReferences[16] = {48'000'000, 168'000'000, 84'000'000, 24'000'000};

enum InterfaceRegister : u64 {
  kFlush = 0x0C,
  kControl = 0x10,
  kChannels = 0x14,
  kStatus = 0x18,
  kReset = 0x24
};
constexpr u32 kFlushBit = 1 << 1, kResetBit = 1 << 0, kStartBit = 1 << 0, kRunningBit = 1 << 28;
constexpr u64 kDecimatorRate = 0x14;
constexpr u32 kPins[] = {41, 42};  // its clock, its bits
constexpr u64 kTwoBytes = 1;

}  // namespace

Sound tone(double frequency, double loudness) {
  return [=](double seconds) { return loudness * std::sin(2 * std::numbers::pi * frequency * seconds); };
}

Microphone::Microphone(Chip& chip, Shim& shim, const Pins& pins)
    : chip_(chip),
      shim_(shim),
      pins_(pins),
      samples_{.unit = 2, .rate = 16'000, .give = [this](std::span<u8> unit) { return give_sample(unit); }} {
  chip.core.add_device(map::kMicrophoneInterface, map::kMicrophoneInterfaceSize, interface_);
  chip.core.add_device(map::kDecimator, map::kDecimatorSize, decimator_);
  shim.connect(Shim::receive, map::kMicrophoneShimChannel, samples_);
}

u64 Microphone::power(u64 offset) const { return chip_.power_manager.get(map::in_power_manager(offset)); }

u64 Microphone::clock() const {
  const auto is_on = [this](u64 offset) { return power(offset) >> 31 & 1; };
  const auto is_powered = [this](u64 offset) {
    return PowerManager::PowerState{static_cast<u32>(power(offset))}.actual == 15;
  };
  const u64 divider = power(kDivider) & 0x3FF;
  if (!std::ranges::all_of(kOutputs, is_on) || !std::ranges::all_of(kDomains, is_powered) || !divider ||
      !(power(kDivider) >> 19 & 1) || !(chip_.window("always-on control").get(kGate) & 1))
    return 0;
  if (uses_crystal() && !has_crystal) return 0;
  return 2 * (uses_crystal() ? kCrystal : kReferences[power(kReference) >> 24 & 15]) / divider;
}

u64 Microphone::sample_rate() const { return clock() / ((decimator_.get(kDecimatorRate) & 0x3FF) + 1); }
bool Microphone::uses_crystal() const { return !(power(kSource) >> 24 & 1); }

bool Microphone::is_connected() const {
  return std::ranges::all_of(kPins, [this](u32 pin) { return pins_.function_of(pin) == 1; }) &&
         shim_.transfer(Shim::receive, map::kMicrophoneShimChannel).width == kTwoBytes;
}

bool Microphone::give_sample(std::span<u8> unit) {
  if (!(interface_.get(kStatus) & kRunningBit) || !clock() || !is_connected()) return false;
  const double seconds = started_ + static_cast<double>(given_++) / static_cast<double>(samples_.rate);
  const s16 sample = static_cast<s16>(std::lround(32767 * std::clamp(sound(seconds), -1.0, 1.0)));
  heard.push_back(sample);
  unit[0] = static_cast<u8>(sample);
  unit[1] = static_cast<u8>(sample >> 8);
  return true;
}

Microphone::Interface::Interface(Microphone& microphone) : microphone_(microphone) {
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
    microphone_.shim_.catch_up();
    set(kStatus, runs ? kRunningBit : 0);
    if (const u64 rate = microphone_.sample_rate()) microphone_.samples_.rate = rate;
    microphone_.shim_.connect(Shim::receive, map::kMicrophoneShimChannel, microphone_.samples_);
    microphone_.started_ = static_cast<double>(microphone_.chip_.now()) / static_cast<double>(kSecond);
    microphone_.given_ = 0;
  }
  Storage::write(offset, width, value);
}

}  // namespace soc
