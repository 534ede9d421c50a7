// Registers of a 128-bit hardware mailbox: message queues with a control word each, and a common interrupt mask.
#pragma once
#include "kernel/devices/window.h"

struct MailboxMessage {
  u64 payload;
  // Bits 0-31: endpoint; in received messages, bits 53-55 are not 0 while more messages are waiting.
  u64 endpoint;
};

union MailboxControl {
  static constexpr u64 offset = 0;
  u32 word = 0;
  Bit32<0> enabled;
  Bit32<16> full;
  Bit32<17> empty;
  Field32<18, 19> errors;  // overflow and underflow
};

enum class MailboxKind : u32 { to_host, other };

// The registers and mask bits of a mailbox in its window. They depend on the mailbox's use:
//
//   to_host                        sends to the host
//   other, index 0                 receives from the host
//   other, other index             receives from another coprocessor
//   other, other index, `remote`   sends to another coprocessor, through index 0 of that coprocessor's registers
struct MailboxLayout {
  static MailboxLayout of(MailboxKind kind, u32 index, bool remote);

  constexpr u32 interrupt_bits() const { return not_full_bit | non_empty_bit; }
  // The mask bits of all mailboxes in a block. The other bits may belong to error interrupts, which stay enabled.
  static constexpr u32 kAllInterruptBits = 0x5555'1111;

  u32 control, send, receive;
  u32 not_full_bit, non_empty_bit;
};

class MailboxRegisters {
 public:
  MailboxRegisters(Registers registers, const MailboxLayout& layout)
      : registers_(registers), layout_(layout) {}

  MailboxControl control() const { return read<MailboxControl>(registers_, layout_.control); }
  void set_control(u32 word) const { write(registers_, MailboxControl{word}, layout_.control); }
  u32 masked_interrupts() const;
  void mask(u32 bits) const;
  void unmask(u32 bits) const;

  // Writes the two words of a message. Must be called with interrupts masked, so that no other sender writes in
  // between.
  void send(const MailboxMessage& message) const;
  MailboxMessage receive() const;

 private:
  Registers registers_;
  const MailboxLayout& layout_;
};

// Keeps the settings of one side of a mailbox while its registers have no power.
class SavedMailboxSettings {
 public:
  void save(const MailboxRegisters& side);
  // Restores the given mask bits; does nothing if no settings are saved.
  void restore(const MailboxRegisters& side, u32 bits);

 private:
  u32 control_ = 0, mask_ = 0;
};
