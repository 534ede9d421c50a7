// The registers for interrupts and for the communication with other processors. They are shared with the rest of the
// chip.
#include "display/expert/platform_expert.h"
#include "kernel/devices/window.h"
#include "kit/log.h"

namespace {
constexpr u32 kFirstInterruptGroupIndex = 2, kLastInterruptGroupIndex = 7;

union RouteStatus {
  static constexpr u64 offset = 0;
  u32 word = 0;
};
union CommsFlag {
  static constexpr u64 offset = 0x40;
  u32 word = 0;
};
union CommsMask {
  static constexpr u64 offset = 0x44;
  u32 word = 0;
};

bool is_valid_interrupt_group(u32 group) {
  return group >= kFirstInterruptGroupIndex && group <= kLastInterruptGroupIndex;
}
}  // namespace

void PYXExpert::map_comms_window() {
  constexpr u32 kLastPipe = 8;
  const u32 pipe = role().pipe;
  if (pipe > kLastPipe) ZLKPanic("Failed to initialize PYX Comms");
  comms_ = interrupt_routing_registers(pipe);
  if (!comms_) ZLKPanic("Undefined PYX Comms");
  if (KSQ_dev_map_registers(comms_) != KSQ_ST_OK) ZLKPanic("Failed to map PYX Comms");
}

IoStatus PYXExpert::setInterruptRoute(u32 group, u32 mask, bool set) {
  if (!is_valid_interrupt_group(group)) return IoStatus::bad_argument;
  routes_.set(*comms_, group, mask, set);
  return IoStatus::ok;
}

IoStatus PYXExpert::getInterruptRoute(u32 group, u32* mask, u32* status) const {
  if (!is_valid_interrupt_group(group) || (!mask && !status)) return IoStatus::bad_argument;
  if (status) *status = read<RouteStatus>(*comms_, group * kInterruptGroupStride).word;
  if (mask) *mask = read<RouteMask>(*comms_, group * kInterruptGroupStride).word;
  return IoStatus::ok;
}

IoStatus PYXExpert::setCommsFlag() {
  write(*comms_, CommsFlag{1});
  return IoStatus::ok;
}

IoStatus PYXExpert::updateCommsMask(u32 mask, bool set) {
  modify<CommsMask>(*comms_,
                    [&](CommsMask& value) { value.word = set ? value.word | mask : value.word & ~mask; });
  return IoStatus::ok;
}

IoStatus PYXExpert::getCommsMask(u32* mask) const {
  if (!mask) return IoStatus::bad_argument;
  *mask = read<CommsMask>(*comms_).word;
  return IoStatus::ok;
}
