// Starts the inertial sensor BMI284TC. The chip is only used if its factory data is valid. The coefficients for its
// temperature compensation are then written to it.
#include "hub/framework/log.h"
#include "hub/framework/run_loops/pulse_monitor.h"
#include "hub/framework/sleep.h"
#include "hub/sensors/inertial/bmi284tc/bmi284tc.h"

using namespace bmi284tc;

namespace {
constexpr u32 kSettleTime = 10'000;  // in microseconds
constexpr u16 kPowered = 0x10;
}  // namespace

void Bmi284tc::write_register_and_wait(u32 number, u16 value) {
  write(number, value);
  HMX_sleep_us(kSettleTime);
}

void Bmi284tc::unlock() {
  for (const u16 key : kUnlockKeys) write_register_and_wait(kUnlock, key);
}

// Changes some bits of a hidden register. Returns the register's new value.
u16 Bmi284tc::modify_register(u32 number, u16 mask, u32 value) {
  const u16 kept = static_cast<u16>(read_hidden_register(number) & ~mask);
  write(number, static_cast<u16>(kept | (value & mask)));
  return read_hidden_register(number);
}

void Bmi284tc::adjust_trim() {
  modify_register(0x06, 1, 0);
  modify_register(0x82, 0x1FE0, 0x1540);
  modify_register(0x8A, 0x40, 0);
  modify_register(0x206, 6, 6);
}

u64 Bmi284tc::read_serial_number() {
  write(kSerialNumberWord, 0);
  write(kSerialNumberAccess, 1);
  write(kSerialNumberMode, 3);
  u64 number = 0;
  for (const u16 word : {2, 1, 0}) {
    write(kSerialNumberWord, word);
    write(kSerialNumberAccess, 1);
    read_hidden_register(kSerialNumberStrobe);
    number = number << 16 | read_hidden_register(kSerialNumberData);
    read_hidden_register(kSerialNumberStrobe);
  }
  for (const u32 selector : {kSerialNumberWord, kSerialNumberAccess, kSerialNumberMode}) write(selector, 0);
  return number;
}

IoStatus Bmi284tc::restart_and_identify() {
  constexpr u32 kRestartTime = 6'000;
  write(kRestart, 1);
  HMX_sleep_us(kRestartTime);
  HMX_log(kLogDebug, "POR pending: %x\n", read(kPowerOnResetPending));
  read(kDeviceId);
  write_register_and_wait(kPower, kPowered);
  unlock();
  write_register_and_wait(kPage, kPageUnlockedValue);
  const bool is_open = read_hidden_register(kPage) == kPageUnlockedValue;
  if (is_open) {
    adjust_trim();
    sample_version_ = read_hidden_register(kSiliconVersion) & 7;
    serial_number_ = read_serial_number();
  }
  write_register_and_wait(kPage, kPageLockedValue);
  HMX_log(kLogDebug, "%s::boot -> %x [sample_version %x, snr=%llx]", model(), is_open ? 0 : ~0u,
          sample_version_, static_cast<unsigned long long>(serial_number_));
  return is_open ? IoStatus::ok : IoStatus::no_device;
}

IoStatus Bmi284tc::check_trim_words() {
  const u16 expected = read(kTrimChecksum);
  unlock();
  write_register_and_wait(kPage, kPageUnlockedValue);
  std::array<u16, kTrimWordCount> words;
  for (u32 word = 0; word < words.size(); ++word) words[word] = read_hidden_register(trim_register(word));
  write_register_and_wait(kPage, kPageLockedValue);
  words[kIncompleteTrimWordIndex] |= missing_trim_bits(read(kUnknownSetting16), read(kRestart));
  return verify_trim_checksum(words, expected);
}

void Bmi284tc::set_up_temperature_compensation() {
  write_register_and_wait(kPage, kPageUnlockedValue);
  read_hidden_register(kSiliconVersion);
  read_serial_number();
  write_register_and_wait(kPage, kPageLockedValue);
  write_register_and_wait(kPage, kPageUnlockedValue);
  copy_temperature_coefficients();
  write_register_and_wait(kPage, kPageLockedValue);
}

void Bmi284tc::copy_temperature_coefficients() {
  constexpr u16 kNineBits = 0x1FF;
  // Returns a slope for the temperature compensation. Its bits are distributed over two of the four words.
  const auto slope = [this](u32 number, u32 low_bits) {
    std::array<u16, 4> words{};
    ignore(HMX_register_read(port_, number, writable_bytes_of(words)));
    return (words[3] >> 6 & 0x3FC) | (words[1] >> low_bits & 3);
  };
  const auto copy = [this](u32 to, u32 from) {
    return modify_register(to, kNineBits, read_hidden_register(from));
  };

  std::array<u16, 9> coefficients;
  coefficients[0] = copy(0x12E, 0x124);
  coefficients[1] = copy(0x162, 0x158);
  coefficients[2] = copy(0x196, 0x18C);
  coefficients[3] = modify_register(0x122, 0x3FF, slope(0x124, 9));
  coefficients[4] = modify_register(0x156, 0x3FF, slope(0x158, 9));
  coefficients[5] = modify_register(0x18A, 0x3FF, slope(0x18C, 8));
  modify_register(0x130, 0x1F, read_hidden_register(0x160) >> 9);
  coefficients[6] = modify_register(0x130, 0x1E0, read_hidden_register(0x194) >> 9 << 5);
  coefficients[7] = copy(0x164, 0x160);
  coefficients[8] = copy(0x198, 0x194);

  const auto low = [&](u32 which) { return static_cast<s8>(coefficients[which]); };
  HMX_log(kLogDebug, "%s::tcocoef [tco_a2=%d %d %d] [tco_a2=%d %d %d] [tco_a2=%d %d %d]", model(), low(0),
          low(1), low(2), low(3), low(4), low(5), low(6), low(7), low(8));
}

// Configures the chip again after a power loss. Pauses the monitor of the run loops, because this takes longer than a
// run loop may be blocked. If the chip does not answer, it is configured later.
IoStatus Bmi284tc::write_fixed_settings() {
  if (read(kManufacturer) != kManufacturerId) return IoStatus::ok;
  HMX_pulse_monitor_pause();
  write_register_and_wait(kPower, kPowered);
  unlock();
  write_register_and_wait(kPage, kPageUnlockedValue);
  adjust_trim();
  copy_temperature_coefficients();
  write_register_and_wait(kPage, kPageLockedValue);
  HMX_pulse_monitor_resume();
  return IoStatus::ok;
}

IoStatus Bmi284tc::boot() {
  constexpr u16 kGyroscopeSetting = 0x803;
  if (const IoStatus status = restart_and_identify(); status != IoStatus::ok) return status;
  if (const IoStatus status = check_trim_words(); status != IoStatus::ok) return status;
  set_up_temperature_compensation();
  const std::pair<u32, u32> settings[] = {{bmi284tc::kAccelerometer, 1},
                                          {bmi284tc::kGyroscope, kGyroscopeSetting},
                                          {kUnknownSetting118, 7},
                                          {kUnknownSetting11A, 4},
                                          {kWatermark, fifo_.watermark() | kFifoEnableBit}};
  const IoStatus status = registers_.write(settings);
  return status == IoStatus::ok ? status : HMX_failure(status);
}
