#include "display/expert/interrupt_routes.h"

#include <iterator>

void InterruptRoutes::set(Registers registers, u32 group, u32 mask, bool on) {
  const auto change = [&](u32 word) { return on ? word | mask : word & ~mask; };
  const LockGuard lock(lock_);
  masks_[group] = change(masks_[group]);
  modify<RouteMask>(
      registers, [&](RouteMask& route) { route.word = change(route.word); }, group * kInterruptGroupStride);
}

void InterruptRoutes::restore(Registers registers) {
  const LockGuard lock(lock_);
  for (u32 group = 0; group < std::size(masks_); ++group) {
    if (!masks_[group]) continue;
    const u32 present = read<RouteMask>(registers, group * kInterruptGroupStride).word;
    if (masks_[group] & ~present)
      write(registers, RouteMask{present | masks_[group]}, group * kInterruptGroupStride);
  }
}
