// Devices that several images have, at the addresses of their chip.
#pragma once
#include "chip/memory_map.h"
#include "kernel/drivers/mailboxes/mailbox.h"
#include "kernel/platform/platform.h"

consteval Platform make_platform(u64 wrapper, u64 control_block) {
  Platform platform;
  platform.base = wrapper;
  platform.size = chip::kWrapperSize;
  platform.methods = kPlatformMethods;
  platform.cpu_physical_address = control_block;
  return platform;
}

// Mailboxes for a link to another coprocessor: inbox() receives from it, outbox() sends to it.
consteval Mailbox inbox(u64 wrapper, const chip::MailboxLink& link) {
  return {{wrapper + chip::kMailboxOffset},
          {.main_line = chip::link_interrupt(link.index),
           .remote_doorbell_reg = {link.doorbell, 4},
           .doorbell_bit = link.doorbell_bit,
           .rcv_only = true,
           .index = link.index}};
}
consteval Mailbox outbox(const chip::MailboxLink& link) {
  return {{link.peer},
          {.doorbell_line = chip::link_space_interrupt(link.index),
           .xmt_only = true,
           .remote = true,
           .index = link.index}};
}
