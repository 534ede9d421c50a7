// Model of the temperature sensor TMP117, which is connected by a two-wire bus.
#pragma once
#include "soc/alarm.h"
#include "soc/chip_with_registers.h"

namespace soc {

class Tmp117 : public ChipWithRegisters {
 public:
  static constexpr Time kConversionTime = 15'500 * kMicrosecond;

  explicit Tmp117(ChipInterface& chip)
      : ChipWithRegisters({.value_bytes = 2}),
        conversion_(chip, [this] { finish_conversion(); }),
        reset_(chip, [this] { reset(); }) {
    reset();
  }

  double temperature = 25;  // ambient temperature in degrees Celsius

  void reset() override;
  std::span<const std::byte> register_contents() const override {
    return std::as_bytes(std::span(registers_));
  }
  bool start(bool reading) override { return !reset_.is_set() && ChipWithRegisters::start(reading); }

 private:
  union Configuration {
    u32 word = 0x0220;
    Bit32<1> soft_reset;
    Field32<5, 6> averaging;
    Field32<7, 9> cycle;
    Field32<10, 11> mode;
    Bit32<13> ready;
  };
  enum Mode : u32 { kShutdown = 1, kOneShot = 3 };  // 0 and 2: continuous conversion

  u32 read_register(u32 number) override;
  void write_register(u32 number, u32 value) override;
  // The chip keeps the register number until the driver sends another one.
  u32 next_register(u32 number) const override { return number; }

  void start_conversion();
  void finish_conversion();

  Configuration configuration_;
  // Settings after a power loss. The driver can change them while it has unlocked the chip's memory.
  u32 stored_settings_ = Configuration().word;
  u32 registers_[16] = {};
  Alarm conversion_, reset_;
};

}  // namespace soc
