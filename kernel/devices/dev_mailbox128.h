// The registers of a 128-bit hardware mailbox: queues of messages with a control word each and a common mask.
#pragma once
#include "kernel/devices/window.h"

struct MailboxMessage {
  u64 payload;
  u64 endpoint;  // bits 0-31 the endpoint; on receive bits 53-55 are non-zero while more messages wait
};

union MailboxControl {
  static constexpr u64 offset = 0;
  u32 word = 0;
  Bit32<0> enabled;
  Bit32<16> full;
  Bit32<17> empty;
  Field32<18, 19> errors;  // overflow, underflow
};

// Where the registers of one mailbox lie in its window, and its bits in the mask.
struct MailboxLayout {
  static constexpr u32 mask_set = 0x100, mask_clear = 0x104;
  u32 control = 0, send = 0, receive = 0;
  u32 not_full_bit = 0, non_empty_bit = 0;

  constexpr u32 both_bits() const { return not_full_bit | non_empty_bit; }
};

// `kind` 1 receives, 0 is the host route's outbox. Block `index` 0 serves the host and the others a coprocessor each;
// in a remote block the far end's first queue is always ours.
MailboxLayout mailbox_layout(u32 kind, u32 index, bool remote);
MailboxLayout mailbox_host_layout(u32 kind, u32 index, bool remote);

class MailboxRegisters {
 public:
  MailboxRegisters(Registers registers, const MailboxLayout& layout)
      : registers_(registers), layout_(layout) {}

  MailboxControl control() const { return read<MailboxControl>(registers_, layout_.control); }
  void enable(bool on) const;
  u32 masked() const;
  void mask(u32 bits) const;
  void unmask(u32 bits) const;

  // The second word of a pair completes the message, so both calls run with interrupts masked.
  void send(const MailboxMessage& message) const;
  MailboxMessage receive() const;

 private:
  Registers registers_;
  const MailboxLayout& layout_;
};
