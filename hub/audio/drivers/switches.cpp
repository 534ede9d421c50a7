#include "hub/audio/drivers/switches.h"

#include "hub/audio/drivers/in_order.h"

namespace {
IoStatus apply(const RegisterSwitch& it, bool on) {
  if (!on && it.stays) return IoStatus::ok;
  change_bits(it.window, it.offset, it.mask, on ? it.on : it.off);
  if (!it.pending) return IoStatus::ok;
  const IoStatus status = wait_for_bits(it.window, it.offset, it.pending, 0);
  if (status != IoStatus::ok && on && !it.stays) change_bits(it.window, it.offset, it.mask, it.off);
  return status;
}
}  // namespace

IoStatus enable(std::span<const RegisterSwitch> switches, bool on) {
  return enable_in_order(switches.size(), on, [&](u64 i, bool on) { return apply(switches[i], on); });
}
