// The register window of a coprocessor core: its configuration registers, and the interrupt controller among them.
#pragma once
#include "soc/interrupt_controller.h"
#include "soc/storage.h"

namespace soc {

class CoreRegisterWindow : public RegisterStorage {
 public:
  explicit CoreRegisterWindow(InterruptController& interrupts) : interrupts_(interrupts) {}

  u64 read(u64 offset, int width) override {
    return is_interrupt(offset) ? interrupts_.read(offset, width) : RegisterStorage::read(offset, width);
  }
  void write(u64 offset, int width, u64 value) override {
    if (is_interrupt(offset))
      interrupts_.write(offset, width, value);
    else
      RegisterStorage::write(offset, width, value);
  }

 private:
  static bool is_interrupt(u64 offset) { return offset >= 0x800 && offset < 0x1000; }

  InterruptController& interrupts_;
};

}  // namespace soc
