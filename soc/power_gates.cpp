#include "soc/power_gates.h"

namespace soc {

void PowerGates::write(u64 offset, int width, u64 value) {
  constexpr Time kRampTime = 20 * kMicrosecond;
  RegisterStorage::write(offset, width, value);
  const auto switched_on = [this] {
    u64 on = 0;
    for (const Domain& domain : domains_)
      if (get(0) & domain.gate) on |= domain.powered;
    return on;
  };
  const u64 on = switched_on();
  powered.set(0, powered.get(0) & on);
  chip_.schedule_after(kRampTime, [=, this] { powered.set(0, powered.get(0) | (on & switched_on())); });
}

}  // namespace soc
