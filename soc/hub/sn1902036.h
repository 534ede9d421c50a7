// Model of the analog-to-digital converter SN1902036, which is connected by a two-wire bus.
#pragma once
#include <array>

#include "soc/chip_with_fifo.h"

namespace soc {

class Sn1902036 : public ChipWithFifo {
 public:
  explicit Sn1902036(ChipInterface& chip);

  void reset() override;
  std::span<const std::byte> register_contents() const override {
    return std::as_bytes(std::span(registers_));
  }

  // Voltages at the inputs in millivolts, indexed by the code that selects the input.
  static constexpr u32 kBatteryInputIndex = 0, kDisplayInputIndex = 3;
  std::array<double, 8> inputs{};

 private:
  u32 read_register(u32 number) override;
  void write_register(u32 number, u32 value) override;
  u32 next_register(u32 number) const override { return number; }
  std::vector<u32> measure(Time now) override;

  std::array<u16, 4> registers_{};
};

}  // namespace soc
