// The control registers of the coprocessor core itself, 64 bits each. What the model acts on is how the core is to be
// treated while it waits for an interrupt.
#pragma once
#include "common/fields.h"
#include "soc/core/core.h"
#include "soc/storage.h"

namespace soc {

class ControlBlock : public Storage {
 public:
  union Control {
    static constexpr u64 offset = 0x15'0000;
    u64 word = 0;
    Bit64<37> disabled;   // the core is powered down at its next wait
    Bit64<44> may_sleep;  // a core without retention may lose its state in a wait
  };

  explicit ControlBlock(bool retention) : retention_(retention) {}

  Wait treatment_of_wait() const {
    const Control control{get(Control::offset, 8)};
    if (control.disabled) return Wait::off;
    return control.may_sleep && !retention_ ? Wait::lost : Wait::kept;
  }

 private:
  bool retention_;
};

}  // namespace soc
