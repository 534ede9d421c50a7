// The window around a coprocessor core: its configuration registers and, among them, the interrupt controller.
#pragma once
#include "common/fields.h"
#include "soc/interrupt_controller.h"
#include "soc/storage.h"

namespace soc {

class Wrapper : public Storage {
 public:
  union Clocking {
    static constexpr u64 offset = 0x40;
    u32 word = 0;
    Bit32<0> enabled;
    Field32<8, 15> idle_delay;
    Field32<16, 19> divider;
  };
  union Gating {
    static constexpr u64 offset = 0x1000;
    u32 word = 0;
    Bit32<10> automatic;
  };

  explicit Wrapper(InterruptController& interrupts) : interrupts_(interrupts) {}

  u64 read(u64 offset, int width) override {
    return is_interrupt(offset) ? interrupts_.read(offset, width) : Storage::read(offset, width);
  }
  void write(u64 offset, int width, u64 value) override {
    is_interrupt(offset) ? interrupts_.write(offset, width, value) : Storage::write(offset, width, value);
  }

 private:
  static bool is_interrupt(u64 offset) { return offset >= 0x800 && offset < 0x1000; }

  InterruptController& interrupts_;
};

}  // namespace soc
