// Model of the inertial sensor BMI284, which is connected by SPI, and of its variant BMI286.
#pragma once
#include "hub/sensors/inertial/bmi284/registers.h"
#include "soc/hub/inertial_chip.h"

namespace soc {

class Bmi284 : public InertialChip {
 public:
  Bmi284(ChipInterface& chip, const Wrist& wrist);

  void reset() override;
  std::span<const std::byte> register_contents() const override {
    return std::as_bytes(std::span(registers_));
  }

  bool is_bmi286 = false;
  // These members say whether the sensors pass their self-tests.
  bool gyroscope_is_sound = true, accelerometer_is_sound = true;
  std::array<u16, bmi284::kTrimWordCount> trim;  // written by the factory
  u16 trim_checksum;

 private:
  u32 read_register(u32 number) override;
  void write_register(u32 number, u32 value) override;
  u32 next_register(u32 number) const override;
  std::vector<u32> measure(Time now) override;

  void unlock(u16 key);
  void update_power();
  u16 read_trim() const;
  u32 read_data(u32 number) const;

  ChipInterface& chip_;
  std::array<u16, 0x100> registers_{};  // indexed by register number / 2
  std::array<u16, 4> last_keys_{};
  Alarm test_;
};

}  // namespace soc
