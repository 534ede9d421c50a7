#include "soc/hub/bmi284.h"

#include <algorithm>
#include <cmath>

#include "hub/sensors/inertial/trim_check.h"

namespace soc {
using namespace bmi284;
namespace {
constexpr u32 kWordsPerFifoEntry = 10;
constexpr Time kBaseInterval = 1250 * kMicrosecond, kGyroscopeTestTime = 30 * kMillisecond;
constexpr u32 kRateCount = 5;

union EntryHeader {
  u32 word = 0;
  Bit32<8> temperature;
  Bit32<9> acceleration;
  Bit32<10> rotation;
  Field32<12, 14> rate;
};
}  // namespace

Bmi284::Bmi284(ChipInterface& chip, const Wrist& wrist)
    : InertialChip(chip, wrist, {.address_bytes = 2, .value_bytes = 2}, kWordsPerFifoEntry),
      chip_(chip),
      test_(chip, [this] {
        SelfTest result{registers_[kSelfTest / 2]};
        result.done = 1;
        result.passed = gyroscope_is_sound;
        registers_[kSelfTest / 2] = result.word;
      }) {
  for (u32 i = 0; i < trim.size(); ++i) trim[i] = static_cast<u16>(0x1234 + 0x0301 * i);
  trim_checksum = ::trim_checksum(trim);
}

u32 Bmi284::next_register(u32 number) const {
  const bool stays = number == kFifo || (number >= kTrimAddress && number <= kTrimAccess);
  return stays ? number : number + 2;
}

u32 Bmi284::read_register(u32 number) {
  switch (number) {
    case kManufacturer: return kManufacturerId;
    case kDeviceId: return kBmi284ChipId;
    case kTrimChecksum:
      return registers_[kPage / 2] == kPatchPage ? registers_[kTrimChecksum / 2] : trim_checksum;
    case kVariant: return is_bmi286 ? bmi284::kBmi286Variant : 0;
    case kFifo: return pop_value();
    case kTrimData: return read_trim();
    case kTrimReady: return 1;
    default: break;
  }
  if (number >= kLatestSampleData && number < kLatestSampleData + 8) return read_data(number);
  return registers_[number / 2 % registers_.size()];
}

void Bmi284::write_register(u32 number, u32 value) {
  if (number == kUnlock) return unlock(static_cast<u16>(value));
  if (number == kRestart) return restart();
  if (number == kTrimStrobe) return;
  registers_[number / 2 % registers_.size()] = static_cast<u16>(value);
  switch (number) {
    case kWatermark: return set_watermark_register(value);
    case kPower:
    case kDecimation: return update_power();
    case kSelfTest:
      if (value == kGyroscopeTest) test_.set(kGyroscopeTestTime);
      return;
    default: return;
  }
}

void Bmi284::reset() {
  registers_.fill(0);
  set_watermark_register(0);
  update_power();
}

void Bmi284::unlock(u16 key) {
  std::ranges::rotate(last_keys_, last_keys_.begin() + 1);
  last_keys_.back() = key;
}

void Bmi284::update_power() {
  const ImuPower power{registers_[kPower / 2]};
  const u32 rate = power.rate < kRateCount ? +power.rate : 0;
  set_power(power, {registers_[kDecimation / 2]}, kBaseInterval << rate);
}

u16 Bmi284::read_trim() const {
  const bool is_open = std::ranges::equal(last_keys_, kUnlockKeys) && registers_[kPage / 2] == kTrimPage &&
                       registers_[kTrimAccess / 2] == 2;
  const u32 address = registers_[kTrimAddress / 2];
  for (u32 word = 0; is_open && word < trim.size(); ++word)
    if (trim_address(word) == address) return trim[word];
  return 0;
}

// During a self-test, the chip deflects its test masses, first in one direction and then in the opposite direction.
u32 Bmi284::read_data(u32 number) const {
  constexpr double kRange = 32;
  constexpr double kPush[] = {5, -4, -4.5};  // in g, for each axis
  const Sample sample = sample_at(chip_.now(), kRange, 1);
  const u32 word = (number - kLatestSampleData) / 2;
  if (!word) return static_cast<u16>(sample.temperature);
  const u32 axis = word - 1;
  const u32 test = SelfTest{registers_[kSelfTest / 2]}.test;
  double push = 0;
  if (accelerometer_is_sound && test != kNoTest)
    push = test == kPositiveDeflection ? kPush[axis] : -kPush[axis];
  return static_cast<u16>(sample.acceleration[axis] + std::lround(push / kRange * 32768));
}

std::vector<u32> Bmi284::measure(Time now) {
  const auto [has_acceleration, has_rotation] = next();
  if (!has_acceleration && !has_rotation) return {};
  const u32 acceleration_range = registers_[kAccelerometer / 2] & 0x100 ? 16 : 32;
  const u32 rotation_range = 2000u >> (registers_[kGyroscope / 2] >> 8 & 3);
  const Sample sample = sample_at(now, acceleration_range, rotation_range);
  EntryHeader header;
  header.temperature = 1;
  header.acceleration = has_acceleration;
  header.rotation = has_rotation;
  header.rate = ImuPower{registers_[kPower / 2]}.rate;
  std::vector<u32> entry{header.word, static_cast<u16>(sample.temperature), 0};
  for (const auto& axes : {sample.acceleration, sample.rotation})
    for (const s16 value : axes) entry.push_back(static_cast<u16>(value));
  entry.push_back(0);
  return entry;
}

}  // namespace soc
