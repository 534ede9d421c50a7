// Model of the barometer BAP482, which is connected by a two-wire bus.
#pragma once
#include <array>

#include "soc/chip_with_fifo.h"
#include "soc/hub/wrist.h"

namespace soc {

class Bap482 : public ChipWithFifo {
 public:
  // Duration of a conversion. The chip stops only after the current conversion.
  static constexpr Time kConversionTime = kMillisecond;

  Bap482(ChipInterface& chip, const Wrist& wrist);

  void reset() override;
  std::span<const std::byte> register_contents() const override {
    return std::as_bytes(std::span(registers_));
  }

  double temperature = 25;  // ambient temperature in degrees Celsius
  u8 heater_trim = 0;       // factory calibration of the heater

 private:
  u32 read_register(u32 number) override;
  void write_register(u32 number, u32 value) override;
  u32 next_register(u32 number) const override;
  std::vector<u32> measure(Time now) override;
  void update_interrupt_pin();

  const Wrist& wrist_;
  Alarm stop_;
  std::array<u8, 0x40> registers_{};
};

}  // namespace soc
