#include "soc/hub/bmi284tc.h"

#include <algorithm>
#include <utility>

#include "hub/sensors/inertial/trim_check.h"

namespace soc {
using namespace bmi284tc;
namespace {
constexpr u32 kWordsPerFifoEntry = 12;
constexpr Time kMinSampleInterval = 625 * kMicrosecond;
constexpr u32 kRateCount = 6;
// Registers of the temperature calibration.
constexpr u32 kFirstCoefficientRegister = 0x122, kLastCoefficientRegister = 0x198;

union EntryHeader {
  u32 word = 0;
  Bit32<8> temperature;
  Bit32<9> rotation;
  Bit32<10> acceleration;
  Field32<12, 14> rate;
};
}  // namespace

Bmi284tc::Bmi284tc(ChipInterface& chip, const Wrist& wrist)
    : InertialChip(chip, wrist, {.address_bytes = 2, .value_bytes = 2}, kWordsPerFifoEntry) {
  for (u32 i = 0; i < trim.size(); ++i) trim[i] = static_cast<u16>(0x4321 + 0x0517 * i);
  trim_checksum = ::trim_checksum(trim);
  reset();
}

void Bmi284tc::select() {
  InertialChip::select();
  has_answered_ = false;
}

u32 Bmi284tc::next_register(u32 number) const {
  const bool waits = is_unlocked() && !has_answered_;
  return waits || number == kFifo ? number : number + 2;
}

u32 Bmi284tc::read_register(u32 number) {
  if (!std::exchange(has_answered_, true) && is_unlocked()) return 0;
  switch (number) {
    case kManufacturer: return kManufacturerId;
    case kDeviceId: return kBmi284tcChipId;
    case kTrimChecksum: return trim_checksum;
    case kFifo: return pop_value();
    case kSerialNumberData: return serial_number[at(kSerialNumberWord) % serial_number.size()];
    default: return at(number);
  }
}

// Writes a register. The page register can only be written after the keys have been written to kUnlock.
void Bmi284tc::write_register(u32 number, u32 value) {
  if (number == kUnlock) return unlock(static_cast<u16>(value));
  if (number == kRestart && value == 1) return restart();
  if (number == kPage && !std::ranges::equal(last_keys_, kUnlockKeys)) return;
  at(number) = static_cast<u16>(value);
  if (number == kWatermark) set_watermark_register(value);
  if (number == kPower || number == kDecimation) update_power();
}

void Bmi284tc::reset() {
  registers_.fill(0);
  for (u32 word = 0; word < trim.size(); ++word) at(trim_register(word)) = trim[word];
  for (u32 number = kFirstCoefficientRegister; number <= kLastCoefficientRegister; number += 2)
    at(number) = static_cast<u16>(0x0123 * number);
  set_watermark_register(0);
  update_power();
}

void Bmi284tc::unlock(u16 key) {
  std::ranges::rotate(last_keys_, last_keys_.begin() + 1);
  last_keys_.back() = key;
}

void Bmi284tc::update_power() {
  const ImuPower power{at(kPower)};
  const u32 rate = power.rate < kRateCount ? +power.rate : 0;
  set_power(power, {at(kDecimation)}, kMinSampleInterval << rate);
}

std::vector<u32> Bmi284tc::measure(Time now) {
  const auto [has_acceleration, has_rotation] = next();
  if (!has_acceleration && !has_rotation) return {};
  const u32 acceleration_range = at(bmi284tc::kAccelerometer) & 0x100 ? 16 : 32;
  const u32 rotation_range = 2000u >> (at(bmi284tc::kGyroscope) >> 8 & 3);
  const Sample sample = sample_at(now, acceleration_range, rotation_range);
  EntryHeader header;
  header.temperature = 1;
  header.acceleration = has_acceleration;
  header.rotation = has_rotation;
  header.rate = ImuPower{at(kPower)}.rate;
  std::vector<u32> entry{header.word, 0, static_cast<u16>(sample.temperature)};
  for (const auto& axes : {sample.acceleration, {}, sample.rotation})
    for (const s16 value : axes) entry.push_back(static_cast<u16>(value));
  return entry;
}

}  // namespace soc
