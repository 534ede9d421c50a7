// The registers through which the controller of the neural engine and the host communicate: scratch registers, and 32
// doorbells in each direction.
#pragma once
#include <functional>

#include "soc/interrupt_controller.h"
#include "soc/storage.h"

namespace soc {

class NeuralPlatform : public RegisterStorage {
 public:
  static constexpr u32 kScratchRegisterCount = 8;

  static constexpr u32 kIdentification = 0x000B'0010;  // identifies the engine in the first register

  explicit NeuralPlatform(InterruptController& interrupts) : interrupts_(interrupts) {
    set(0, kIdentification);
  }

  u64 read(u64 offset, int width) override;
  void write(u64 offset, int width, u64 value) override;

  // Functions for the host's side
  u32 scratch(u32 index) const;
  void set_scratch(u32 index, u32 value);
  void ring(u32 doorbell);
  void lose_power() { set_inbound_doorbells(0); }        // pending doorbells are lost
  std::function<void(u32 index, u32 value)> on_scratch;  // called before the firmware's write returns
  std::function<void(u32 doorbells)> on_doorbells;
  std::function<void()> on_core_reset;  // called when the core of the engine is reset

 private:
  void set_inbound_doorbells(u32 doorbells);

  InterruptController& interrupts_;
  u32 inbound_ = 0;
};

}  // namespace soc
