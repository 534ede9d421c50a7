#include "display/expert/interrupt_routes.h"

void InterruptRoutes::set(Registers registers, u32 group, u32 mask, bool on) {
  const LockGuard lock(lock_);
  modify<RouteMask>(
      registers, [&](RouteMask& route) { route.word = on ? route.word | mask : route.word & ~mask; },
      group * kInterruptGroupStride);
}
