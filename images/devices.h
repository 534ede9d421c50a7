// Devices that the images' lists have in common, at the addresses of their chip.
#pragma once
#include "kernel/devices/wrapper/mailbox.h"
#include "kernel/power/platform.h"
#include "soc/memory_map.h"

consteval Platform platform_at(u64 wrapper, u64 control_block) {
  Platform platform;
  platform.base = wrapper;
  platform.size = soc::map::kWrapperSize;
  platform.methods = kPlatformMethods;
  platform.cpu_physical_address = control_block;
  return platform;
}

// Both ends of a link to another coprocessor.
consteval Mailbox inbox(u64 wrapper, const soc::map::Link& link) {
  return {{wrapper + soc::map::kMailbox},
          {.main_line = soc::map::link_line(link.index),
           .remote_doorbell_reg = {link.doorbell, 4},
           .doorbell_bit = link.doorbell_bit,
           .rcv_only = true,
           .index = link.index}};
}
consteval Mailbox outbox(const soc::map::Link& link) {
  return {{link.peer},
          {.doorbell_line = soc::map::link_room_line(link.index),
           .xmt_only = true,
           .remote = true,
           .index = link.index}};
}
