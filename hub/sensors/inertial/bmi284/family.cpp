#include "hub/sensors/inertial/bmi284/family.h"

#include "hub/framework/log.h"
#include "hub/sensors/inertial/trim_check.h"

IoStatus Bmi284Family::probe(u32&) {
  const IoStatus status = readIdentity();
  if (status == IoStatus::ok) {
    HMX_log(kLogDebug, "%s::probe -- Found device with ID: MfgID: 0x%x, ChipID: 0x%x", model(), manufacturer_,
            chip_);
  } else {
    HMX_log(kLogDebug, "%s::probe -- Probe error=%x, MfgID: 0x%x, ChipID: 0x%x", model(),
            static_cast<u32>(status), manufacturer_, chip_);
    detach_sensor_parts();
  }
  return status;
}

IoStatus Bmi284Family::wake(RunLoop& main, std::span<std::byte> program, std::span<std::byte> results) {
  port_.configure(HMXRegisterPort::kRegisterAccessChannel);
  attach_fifo(main, program, results);
  accelerometer_.set_range_table(model_.parts[HMXImuDriver::kAccelerometer].range.codes);
  if (const IoStatus status = boot(); status != IoStatus::ok) {
    detach_sensor_parts();
    return HMX_failure(status);
  }
  for (u32 part = 0; part < kPartCount; ++part)
    sensor(part).setDeviceInfo(static_cast<u8>(chip_), "Bosch", model(), "0");
  return IoStatus::ok;
}

void Bmi284Family::deliver_entry(const Entry& entry, u64 time, bool) {
  const auto& [acceleration, rotation] = entry.samples;
  if (is_part_enabled(kGyroscope) && rotation.is_valid)
    gyroscope_.processSample(time, temperature_, rotation.counts);
  if (is_part_enabled(kAccelerometer) && acceleration.is_valid)
    accelerometer_.processSample(time, temperature_, acceleration.counts, false);
}

void Bmi284Family::write(u32 number, u16 value) {
  ignore(HMX_register_write(port_, number, bytes_of(value)));
}

u16 Bmi284Family::read(u32 number) {
  u16 value = 0;
  ignore(HMX_register_read(port_, number, writable_bytes_of(value)));
  return value;
}

u16 Bmi284Family::read_hidden_register(u32 number) {
  std::array<u16, 2> words{};
  ignore(HMX_register_read(port_, number, writable_bytes_of(words)));
  return words[1];
}

IoStatus Bmi284Family::verify_trim_checksum(std::span<const u16> words, u16 expected) const {
  const u16 check = trim_checksum(words);
  HMX_log(kLogDebug, "%s::crc -> %s [crc_reg=%x crc_calc=%x]", model(),
          check == expected ? "success" : "error", expected, check);
  return check == expected ? IoStatus::ok : IoStatus::device_error;
}

void Bmi284Family::print_rates(TaggedWriter& out) const {
  _hmx_tlv_append_end(out << "raw-intvl=" << base_interval_);
  _hmx_tlv_append_end(out << "dc=[" << divisors_[0] << ", " << divisors_[1] << "]");
}
