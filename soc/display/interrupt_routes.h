// Model of the registers that select which interrupts of the display's hardware reach its coprocessor. The firmware must
// not rely on their content after the coprocessor had no power, so the model clears them.
#pragma once
#include "chip/display.h"
#include "soc/interrupt_controller.h"
#include "soc/storage.h"

namespace soc {

class InterruptRoutes : public RegisterStorage {
 public:
  explicit InterruptRoutes(InterruptController& controller) : controller_(controller) { connect_lines(); }

  void write(u64 offset, int width, u64 value) override {
    RegisterStorage::write(offset, width, value);
    connect_lines();
  }
  void power_off() override {
    clear();
    connect_lines();
  }

 private:
  void connect_lines() {
    constexpr u64 kGroup5Mask = 0x2C, kPanelLinkBit = 1 << 3, kDisplayControllerBit = 1 << 6;
    const u64 mask = get(kGroup5Mask);
    for (const u32 line : {chip::kDsiHostInterrupt, chip::kDsiQueueInterrupt})
      controller_.connect(line, mask & kPanelLinkBit);
    controller_.connect(chip::kDisplayControllerInterrupt, mask & kDisplayControllerBit);
  }

  InterruptController& controller_;
};

}  // namespace soc
