// Model of a magnetometer HSCDTD602A or TLD3170TE00, which is connected by a two-wire bus. It measures the magnetic
// field around the wrist.
#pragma once
#include <array>

#include "soc/chip_with_fifo.h"
#include "soc/hub/wrist.h"

namespace soc {

class Magnetometer : public ChipWithFifo {
 public:
  enum class Kind { hscdtd602a, tld3170 };

  Magnetometer(ChipInterface& chip, const Wrist& wrist, Kind kind);

  void reset() override;
  std::span<const std::byte> register_contents() const override {
    return std::as_bytes(std::span(registers_));
  }

  double temperature = 25;  // in degrees Celsius
  Vector disturbance;       // microtesla, in the axes of the chip
  // By how much the axes of an HSCDTD602A deviate from right angles, as measured by the factory.
  std::array<s8, 6> cross_axis{};
  u32 bad_frames = 0;           // number of next frames that are invalid
  bool coils_are_sound = true;  // whether a TLD3170TE00 passes its self-test

 private:
  u32 read_register(u32 number) override;
  void write_register(u32 number, u32 value) override;
  u32 next_register(u32 number) const override;
  std::vector<u32> measure(Time now) override;
  Vector add_cross_axis_errors(Vector field) const;

  const Wrist& wrist_;
  const Kind kind_;
  Alarm coils_;
  std::array<u8, 0x80> registers_{};
};

}  // namespace soc
