// A chip with registers behind a two-wire bus or an SPI. Its model says what they do:
//
//   class Thermometer : public soc::RegisterChip {
//     Thermometer() : RegisterChip({.value_bytes = 2}) {}
//     double temperature = 25;  // the world comes in physical units
//     u32 read_register(u32 number) override { return number == 0 ? std::lround(temperature * 128) : 0; }
//
// A transfer names a register, and each further value belongs to the one behind it.
#pragma once
#include <span>

#include "soc/spi_chip.h"
#include "soc/two_wire_bus.h"

namespace soc {

struct RegisterLayout {
  u32 address_bytes = 1, value_bytes = 1;
  bool big_endian = true;  // on two wires; an SPI moves whole values
};

class RegisterChip : public TwoWireChip, public SpiChip {
 public:
  bool answers = true;  // a chip without power acknowledges nothing and reads as ones

  virtual void restart() {}  // its power was gone for a moment, and with it what it was told
  virtual std::span<const std::byte> told() const { return {}; }  // what it keeps of that

  bool start(bool reading) override;
  bool write(u8 byte) override;
  u8 read() override;

  // The first word is the register, its highest bit set for reading.
  void select() override { position_ = 0; }
  u32 exchange(u32 word, u32 bits) override;

 protected:
  explicit RegisterChip(const RegisterLayout& layout) : layout_(layout) {}

  virtual u32 read_register(u32 number) = 0;
  virtual void write_register(u32 number, u32 value) = 0;
  virtual u32 behind(u32 number) const { return number + 1; }  // FIFOs lie behind themselves

 private:
  u32 shift(u32 byte, u32 bytes) const { return 8 * (layout_.big_endian ? bytes - 1 - byte : byte); }
  u32 read_next();
  void write_next(u32 value);

  const RegisterLayout layout_;
  u32 number_ = 0, value_ = 0;
  u32 position_ = 0;  // bytes or words since the start
  bool reads_ = false;
};

}  // namespace soc
