// Base class of the models of chips with registers, connected by a two-wire bus or SPI. The model defines what the
// registers do:
//
//   class Thermometer : public soc::ChipWithRegisters {
//     Thermometer() : ChipWithRegisters({.value_bytes = 2}) {}
//     double temperature = 25;  // tests set physical values
//     u32 read_register(u32 number) override { return number == 0 ? std::lround(temperature * 128) : 0; }
//
// A transfer names the first register. The values that follow belong to consecutive registers.
#pragma once
#include <span>

#include "soc/spi_chip.h"
#include "soc/two_wire_bus.h"

namespace soc {

struct RegisterLayout {
  u32 address_bytes = 1, value_bytes = 1;
  bool big_endian = true;  // byte order on a two-wire bus; SPI transfers whole values
};

class ChipWithRegisters : public TwoWireChip, public SpiChip {
 public:
  bool answers = true;  // false, for example without power: acknowledges nothing, registers read as ones
  // Simulates lost acknowledgements on a two-wire bus: the chip receives the byte, but the driver does not notice this.
  struct {
    u32 first = 0;  // number of the first lost acknowledgement, counted from now on; 0: none is lost
    u32 count = 1;
  } lost_acknowledgements;

  virtual void reset() {}  // called after the chip was without power; resets its registers
  // Returns the registers, for checks of what the driver has written.
  virtual std::span<const std::byte> register_contents() const { return {}; }

  bool start(bool reading) override;
  bool write(u8 byte) override;
  u8 read() override;

  // The first word contains the register number. Its highest bit is set for reading.
  void select() override { position_ = 0; }
  u32 exchange(u32 word, u32 bits) override;

 protected:
  explicit ChipWithRegisters(const RegisterLayout& layout) : layout_(layout) {}

  virtual u32 read_register(u32 number) = 0;
  virtual void write_register(u32 number, u32 value) = 0;
  // Returns the register that follows in a transfer; a FIFO's register returns its own number.
  virtual u32 next_register(u32 number) const { return number + 1; }

 private:
  bool acknowledge();
  u32 byte_shift(u32 byte, u32 bytes) const { return 8 * (layout_.big_endian ? bytes - 1 - byte : byte); }
  u32 read_next_register();
  void write_next_register(u32 value);

  const RegisterLayout layout_;
  u32 number_ = 0, value_ = 0;
  u32 position_ = 0;  // number of bytes or words since the start of the transfer
  bool is_reading_ = false;
};

}  // namespace soc
