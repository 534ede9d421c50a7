// The block through which the neural engine's controller and its host see each other: scratch registers, and a doorbell
// for each bit of a word in either direction.
#pragma once
#include <functional>

#include "soc/interrupt_controller.h"
#include "soc/storage.h"

namespace soc {

class NeuralPlatform : public Storage {
 public:
  static constexpr u32 kScratchRegisters = 8;

  static constexpr u32 kIdentification = 0x000B'0010;  // of the engine, in the first register

  explicit NeuralPlatform(InterruptController& interrupts) : interrupts_(interrupts) {
    set(0, kIdentification);
  }

  u64 read(u64 offset, int width) override;
  void write(u64 offset, int width, u64 value) override;

  // The host's side.
  u32 scratch(u32 index) const;
  void set_scratch(u32 index, u32 value);
  void ring(u32 doorbell);
  std::function<void(u32 index, u32 value)> on_scratch;  // while the firmware's own access completes
  std::function<void(u32 doorbells)> on_doorbells;
  std::function<void()> on_core_reset;  // the engine's

 private:
  void set_inbound(u32 doorbells);

  InterruptController& interrupts_;
  u32 inbound_ = 0;
};

}  // namespace soc
