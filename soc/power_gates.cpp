#include "soc/power_gates.h"

namespace soc {

void PowerGates::write(u64 offset, int width, u64 value) {
  constexpr Time kRampTime = 20 * kMicrosecond;
  const u64 before = get(0);
  RegisterStorage::write(offset, width, value);
  const u64 changed = before ^ get(0);
  for (Ramp& domain : domains_) {
    if (!(changed & domain.gate)) continue;
    if (get(0) & domain.gate) {
      domain.end.set(kRampTime);
    } else {
      domain.end.cancel();
      powered.set(0, powered.get(0) & ~u64{domain.powered});
    }
  }
}

}  // namespace soc
