// The registers of a 128-bit hardware mailbox: queues of messages, a control word for each, and a common mask.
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

// Which registers of its window, and which bits of the mask, a mailbox has. `kind` 1 receives, 0 is the host route's
// outbox. Block index 0 serves the host, the others a coprocessor each; in a peer's block the first registers are ours.
struct MailboxLayout {
  static MailboxLayout of(u32 kind, u32 index, bool remote);

  constexpr u32 both_bits() const { return not_full_bit | non_empty_bit; }

  u32 control, send, receive;
  u32 not_full_bit, non_empty_bit;
};

class MailboxRegisters {
 public:
  MailboxRegisters(Registers registers, const MailboxLayout& layout)
      : registers_(registers), layout_(layout) {}

  MailboxControl control() const { return read<MailboxControl>(registers_, layout_.control); }
  void set_control(u32 word) const { write(registers_, MailboxControl{word}, layout_.control); }
  u32 masked() const;
  void mask(u32 bits) const;
  void unmask(u32 bits) const;

  // The second word of a pair completes a message, so these run with interrupts masked.
  void send(const MailboxMessage& message) const;
  MailboxMessage receive() const;

 private:
  Registers registers_;
  const MailboxLayout& layout_;
};

// One side's settings while the registers are lost.
class SavedMailbox {
 public:
  void save(const MailboxRegisters& side);
  void restore(const MailboxRegisters& side, u32 bits);  // those of the mask; nothing if nothing is saved

 private:
  u32 control_ = 0, mask_ = 0;
};
