// The mailboxes of a small processor of the chip, with four words of 32 bits each. They are named from that processor's
// point of view: this driver writes to the inbox and reads from the outbox.
#pragma once
#include "kernel/devices/device.h"
#include "kernel/devices/interrupt_lines.h"

struct Mailbox32 : KSQ_dev_handle {
  enum Side : u32 { inbox, outbox };
  constexpr Mailbox32(const RegisterWindow& block, Side side, u32 line = 0);

  KSQ_status start();
  KSQ_status control(u32 selector, u64 argument, void* result);

  // The callback is called while words are waiting, from the next wake(). Accesses no registers, so the block may be
  // without power.
  KSQ_status set_callback(KSQ_interrupt_handler callback, void* context);
  void wake();                             // called whenever the block has received power
  void acknowledge();                      // called by the callback after it has read all words
  KSQ_status send(u32 word, u32 timeout);  // waits for room up to `timeout` microseconds
  KSQ_status receive(u32* word);           // KSQ_ST_EMPTY: no word is waiting
  void start_remote_processor();           // starts the processor that the mailboxes belong to

  const Side side;
  u32 line;
};

extern const KSQ_dev_method kMailbox32Methods[10];
constexpr Mailbox32::Mailbox32(const RegisterWindow& block, Side side, u32 line)
    : KSQ_dev_handle(block, kMailbox32Methods), side(side), line(line) {}
