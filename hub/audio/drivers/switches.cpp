#include "hub/audio/drivers/switches.h"

namespace {
IoStatus apply(const RegisterSwitch& it, bool on) {
  if (!on && it.stays) return IoStatus::ok;
  change_bits(it.window, it.offset, it.mask, on ? it.on : it.off);
  return it.pending ? wait_for_bits(it.window, it.offset, it.pending, 0) : IoStatus::ok;
}
}  // namespace

IoStatus enable(std::span<const RegisterSwitch> switches, bool on) {
  const auto at = [&](u64 i) -> const RegisterSwitch& { return switches[on ? i : switches.size() - 1 - i]; };
  for (u64 i = 0; i < switches.size(); ++i) {
    const IoStatus status = apply(at(i), on);
    if (status == IoStatus::ok) continue;
    while (i-- > 0) ignore(apply(at(i), !on));
    return status;
  }
  return IoStatus::ok;
}
