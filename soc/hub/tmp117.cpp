#include "soc/hub/tmp117.h"

#include <algorithm>
#include <cmath>

namespace soc {
namespace {
enum Register : u32 {
  kResult = 0x0,
  kConfiguration = 0x1,
  kUnlock = 0x4,
  kTemperatureOffset = 0x7,
  kIdentity = 0xF,
  kRegisterCount = 0x10
};
constexpr u32 kUnlockedBit = 0x8000, kStoredBits = 0x0FE0;
constexpr Time kResetDuration = 2 * kMillisecond;
constexpr double kDegreesPerStep = 0.0078125;
constexpr u32 kAveragedConversionCounts[] = {1, 8, 32,
                                             64};  // number of conversions that are averaged for a result
constexpr Time kCyclePeriods[] = {
    15'500 * kMicrosecond, 125 * kMillisecond, 250 * kMillisecond, 500 * kMillisecond, kSecond,
    4 * kSecond,           8 * kSecond,        16 * kSecond};
}  // namespace

void Tmp117::reset() {
  configuration_.word = stored_settings_;
  std::ranges::fill(registers_, 0);
  registers_[kResult] = 0x8000;  // no result yet
  registers_[kIdentity] = 0x117;
  start_conversion();
}

void Tmp117::start_conversion() {
  if (configuration_.mode == kShutdown) return conversion_.cancel();
  const Time time = kConversionTime * kAveragedConversionCounts[configuration_.averaging];
  conversion_.set(configuration_.mode == kOneShot ? time
                                                  : std::max(time, kCyclePeriods[configuration_.cycle]));
}

void Tmp117::finish_conversion() {
  const auto offset = static_cast<s16>(registers_[kTemperatureOffset]);
  registers_[kResult] = static_cast<u16>(std::lround(temperature / kDegreesPerStep) + offset);
  if (configuration_.mode == kOneShot) configuration_.mode = kShutdown;
  configuration_.ready = 1;
  start_conversion();
}

u32 Tmp117::read_register(u32 number) {
  if (number >= kRegisterCount) return 0;
  if (number != kConfiguration && number != kResult) return registers_[number];
  const u32 word = configuration_.word;
  configuration_.ready = 0;  // Reading either register clears the flag.
  return number == kResult ? registers_[kResult] : word;
}

void Tmp117::write_register(u32 number, u32 value) {
  if (number == kConfiguration) {
    configuration_.word = value;
    configuration_.ready = 0;
    if (registers_[kUnlock] & kUnlockedBit) stored_settings_ = value & kStoredBits;
    if (!configuration_.soft_reset) return start_conversion();
    conversion_.cancel();
    reset_.set(kResetDuration);
  } else if (number < kIdentity && number != kResult) {
    registers_[number] = value;
  }
}

}  // namespace soc
