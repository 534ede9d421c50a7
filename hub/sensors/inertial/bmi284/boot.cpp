// Starts the inertial sensor BMI284. The chip is only used if its factory data is valid.
#include "hub/framework/sleep.h"
#include "hub/sensors/inertial/bmi284/bmi284.h"

using namespace bmi284;

namespace {
constexpr u32 kPowerUpTime = 100;  // in microseconds
constexpr u16 kPowered = 0x10;
}  // namespace

void Bmi284::unlock(std::span<const u16> keys) {
  for (const u16 key : keys) write(kUnlock, key);
}

void Bmi284::wait_for_trim() {
  constexpr u32 kTries = 1000;
  for (u32 i = 0; i < kTries && read_hidden_register(kTrimReady) != 1; ++i) {
  }
}

u16 Bmi284::read_trim_word(u32 word) {
  constexpr s64 kFetchTime = 2;
  write(kTrimAddress, static_cast<u16>(trim_address(word)));
  wait_for_trim();
  write(kTrimStrobe, 1);
  _ksq_delay_ticks(kFetchTime);
  wait_for_trim();
  return read_hidden_register(kTrimData);
}

IoStatus Bmi284::check_trim_words() {
  write(kPage, 0);  // another page is selected if only the image has restarted while it used this page
  write(kPower, kPowered);
  HMX_sleep_us(kPowerUpTime);
  const u16 expected = read(kTrimChecksum);
  unlock(kUnlockKeys);
  write(kPage, kTrimPreparationPage);
  write(kPage, kTrimPage);
  write(kTrimAccess, 2);
  std::array<u16, kTrimWordCount> words;
  for (u32 word = 0; word < words.size(); ++word) words[word] = read_trim_word(word);
  for (const u32 number : {kTrimAccess, kTrimAddress, kTrimData, kPage, kPower}) write(number, 0);
  return verify_trim_checksum(words, expected);
}

// Writes an additional setting that the chip's first revision needs. It is on a separate page, where it has the same
// address as the checksum on another page.
void Bmi284::apply_patch() {
  constexpr u16 kSetting = 0x2F;
  write(kPower, kPowered);
  HMX_sleep_us(kPowerUpTime);
  unlock(kPatchKeys);
  write(kPage, kPatchPreparationPage);
  write(kPower, 0);
  write(kPage, kPatchPage);
  write(kTrimChecksum, kSetting);
  write(kPage, 0);
}

IoStatus Bmi284::write_fixed_settings() {
  if ((chip_ & 0xFF) == kBmi284ChipId) apply_patch();
  return IoStatus::ok;
}

IoStatus Bmi284::boot() {
  constexpr u16 kGyroscopeSetting = 0x802;
  if (const IoStatus status = check_trim_words(); status != IoStatus::ok) return status;
  if (const IoStatus status = write_fixed_settings(); status != IoStatus::ok) return status;
  const std::pair<u32, u32> settings[] = {{bmi284::kAccelerometer, 0},
                                          {bmi284::kGyroscope, kGyroscopeSetting},
                                          {kUnknownSetting50, 7},
                                          {kDataInterrupt, 0},
                                          {kDecimation, 0},  // not 0 if only the image has restarted
                                          {kWatermark, fifo_.watermark() | kFifoEnableBit}};
  return registers_.write(settings);
}
