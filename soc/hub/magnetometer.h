// A compass on its two wires, which feels the field around the wrist: an HSCDTD602A or a TLD3170TE00.
#pragma once
#include <array>

#include "soc/fifo_chip.h"
#include "soc/hub/wrist.h"

namespace soc {

class Magnetometer : public FifoChip {
 public:
  enum class Kind { hscdtd602a, tld3170 };

  Magnetometer(Surroundings& chip, const Wrist& wrist, Kind kind);

  void restart() override;
  std::span<const std::byte> told() const override { return std::as_bytes(std::span(registers_)); }

  double temperature = 25;         // in degrees Celsius
  Space disturbance;               // microtesla, in the axes of the chip
  std::array<s8, 6> cross_axis{};  // how far the axes of an HSCDTD602A are from square, by the factory
  u32 bad_frames = 0;              // so many of the next ones have no sense
  bool coils_are_sound = true;     // of a TLD3170TE00, in their test

 private:
  u32 read_register(u32 number) override;
  void write_register(u32 number, u32 value) override;
  u32 behind(u32 number) const override;
  std::vector<u32> measure(Time now) override;
  Space skewed(Space field) const;

  const Wrist& wrist_;
  const Kind kind_;
  Alarm coils_;
  std::array<u8, 0x80> registers_{};
};

}  // namespace soc
