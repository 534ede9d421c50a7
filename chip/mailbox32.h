// Registers of a block with two small mailboxes.
#pragma once
#include "common/fields.h"

constexpr u64 kMailbox32Size = 0x60;
constexpr u32 kMailbox32Depth = 4;

union ProcessorControl {
  static constexpr u64 offset = 0x08;
  u32 word = 0;
  Bit32<0> on;
};

union Mailbox32Interrupts {
  u32 word = 0;
  Bit32<0> inbox_not_full;
  Bit32<3> outbox_not_empty;
};
struct Mailbox32EnabledInterrupts {
  static constexpr u64 offset = 0x28;
  u32 word = 0;
};
struct Mailbox32PendingInterrupts {  // writing 1 clears a bit
  static constexpr u64 offset = 0x2C;
  u32 word = 0;
};

// Registers of the first mailbox. Those of the second one have an offset of `kMailbox32Stride` from them.
constexpr u64 kMailbox32Stride = 0xC;
union Mailbox32Status {
  static constexpr u64 offset = 0x30;
  u32 word = 0;
  Bit32<16> full;
  Bit32<17> empty;
};
struct Mailbox32WriteData {
  static constexpr u64 offset = 0x34;
  u32 word = 0;
};
struct Mailbox32ReadData {
  static constexpr u64 offset = 0x38;
  u32 word = 0;
};
