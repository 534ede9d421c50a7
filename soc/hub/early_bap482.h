// Model of an early sample of the barometer BAP482, which has different registers and no FIFO.
#pragma once
#include <array>

#include "soc/chip_with_fifo.h"
#include "soc/hub/wrist.h"

namespace soc {

class EarlyBap482 : public ChipWithFifo {
 public:
  EarlyBap482(ChipInterface& chip, const Wrist& wrist);

  void reset() override;
  std::span<const std::byte> register_contents() const override {
    return std::as_bytes(std::span(registers_));
  }

  double temperature = 25;  // ambient temperature in degrees Celsius

 private:
  u32 read_register(u32 number) override;
  void write_register(u32 number, u32 value) override;
  std::vector<u32> measure(Time now) override;

  const Wrist& wrist_;
  std::array<u8, 0x80> registers_{};
};

}  // namespace soc
