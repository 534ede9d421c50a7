// The registers of the power manager that switch the four power domains of the neural engine. Its core requires all of
// them.
#pragma once
#include <algorithm>

#include "soc/neural/engine.h"

namespace soc {

class NeuralPowerDomains : public RegisterStorage {
 public:
  static constexpr Time kSwitchTime = 3 * kMicrosecond;

  NeuralPowerDomains(ChipInterface& chip, NeuralEngine& engine) : chip_(chip), engine_(engine) {
    for (u32 domain = 0; domain < kDomainCount; ++domain) set_status(domain, true);
  }

  void write(u64 offset, int, u64 value) override {
    constexpr u64 kTarget = 0xF;
    const u32 domain = static_cast<u32>(offset / kRegisterStride);
    const bool on = (value & kTarget) == kTarget;
    if (is_on_[domain] == on) return;
    is_on_[domain] = on;
    ++switches;
    if (!on) engine_.set_power(false);
    chip_.schedule_after(kSwitchTime, [this, domain, on] {
      set_status(domain, on);
      engine_.set_power(std::ranges::all_of(is_on_, [](bool each) { return each; }));
    });
  }

  // Sets the state that the hardware has when the chip is switched on again: all domains have power, and the engine's
  // core has lost its registers.
  void reset() {
    engine_.set_power(false);
    for (u32 domain = 0; domain < kDomainCount; ++domain) {
      is_on_[domain] = true;
      set_status(domain, true);
    }
    engine_.set_power(true);
  }

  u32 switches = 0;

 private:
  static constexpr u32 kDomainCount = 4;
  static constexpr u64 kRegisterStride = 16;
  void set_status(u32 domain, bool on) { set(domain * kRegisterStride, on ? 0x3FF : 0x300); }

  ChipInterface& chip_;
  NeuralEngine& engine_;
  bool is_on_[kDomainCount] = {true, true, true, true};
};

}  // namespace soc
