// The control registers of the coprocessor core, 64 bits each. The model only evaluates those that determine what
// happens to the core while it waits for an interrupt.
#pragma once
#include "common/fields.h"
#include "soc/core/core.h"
#include "soc/storage.h"

namespace soc {

class ControlBlock : public RegisterStorage {
 public:
  union Control {
    static constexpr u64 offset = 0x15'0000;
    u64 word = 0;
    Bit64<37> disabled;   // powers the core down at its next wait
    Bit64<44> may_sleep;  // allows a core without retention to lose its state while it waits
  };

  explicit ControlBlock(bool retention) : retention_(retention) {}

  SleepMode sleep_mode() const {
    const Control control{get(Control::offset, 8)};
    if (control.disabled) return SleepMode::off;
    return control.may_sleep && !retention_ ? SleepMode::power_gated : SleepMode::retention;
  }

 private:
  bool retention_;
};

}  // namespace soc
