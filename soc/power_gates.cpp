#include "soc/power_gates.h"

namespace soc {

void PowerGates::write(u64 offset, int width, u64 value) {
  RegisterStorage::write(offset, width, value);
  u64 on = 0;
  for (const Domain& domain : domains_)
    if (get(0) & domain.gate) on |= domain.powered;
  powered.set(0, on);
}

}  // namespace soc
