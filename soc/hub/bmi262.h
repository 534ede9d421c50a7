// Model of the inertial sensor BMI262, which is connected by SPI, and of its variant BMI282.
#pragma once
#include "hub/sensors/inertial/bmi262/registers.h"
#include "soc/hub/inertial_chip.h"

namespace soc {

class Bmi262 : public InertialChip {
 public:
  Bmi262(ChipInterface& chip, const Wrist& wrist)
      : InertialChip(chip, wrist, {.address_bytes = 1, .value_bytes = 1}, kFifoEntryBytes) {}

  void reset() override;
  std::span<const std::byte> register_contents() const override {
    return std::as_bytes(std::span(registers_));
  }

  bool is_bmi282 = false;
  u8 revision = bmi262::kDoubledRangesInRevision33;
  // If true, padding follows each sample in the FIFO, and samples contain no temperature.
  bool pads_fifo = false;

 private:
  static constexpr u32 kFifoEntryBytes = 20;

  u32 read_register(u32 number) override;
  void write_register(u32 number, u32 value) override;
  u32 next_register(u32 number) const override { return number == bmi262::kFifo ? number : number + 1; }
  std::vector<u32> measure(Time now) override;

  double acceleration_range() const;
  void update_power();

  std::array<u8, 0x80> registers_{};
};

}  // namespace soc
