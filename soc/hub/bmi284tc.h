// Model of the inertial sensor BMI284TC, which is connected by SPI.
#pragma once
#include "hub/sensors/inertial/bmi284tc/registers.h"
#include "soc/hub/inertial_chip.h"

namespace soc {

class Bmi284tc : public InertialChip {
 public:
  Bmi284tc(ChipInterface& chip, const Wrist& wrist);

  void select() override;
  void reset() override;
  std::span<const std::byte> register_contents() const override {
    return std::as_bytes(std::span(registers_));
  }

  std::array<u16, bmi284tc::kTrimWordCount> trim;  // written by the factory
  u16 trim_checksum;
  std::array<u16, 3> serial_number{0x4321, 0x8765, 0x0CBA};  // lowest word first

 private:
  u32 read_register(u32 number) override;
  void write_register(u32 number, u32 value) override;
  u32 next_register(u32 number) const override;
  std::vector<u32> measure(Time now) override;

  u16& at(u32 number) { return registers_[number / 2 % registers_.size()]; }
  bool is_unlocked() const { return registers_[bmi284tc::kPage / 2] == bmi284tc::kPageUnlockedValue; }
  void unlock(u16 key);
  void update_power();

  std::array<u16, 0x400> registers_{};  // indexed by register number / 2
  std::array<u16, 4> last_keys_{};
  bool has_answered_ = false;  // whether the chip has already answered in the current transfer
};

}  // namespace soc
