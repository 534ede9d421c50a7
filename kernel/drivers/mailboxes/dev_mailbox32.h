// The small mailboxes of a lesser processor of the chip: words of 32 bits, four at a time. Its block has two, named from
// its point of view: the inbox, into which we send, and the outbox, from which we receive.
#pragma once
#include "kernel/devices/device.h"
#include "kernel/devices/interrupt_lines.h"

struct Mailbox32 : KSQ_dev_handle {
  enum Side : u32 { inbox, outbox };
  constexpr Mailbox32(const RegisterWindow& block, Side side, u32 line = 0);

  KSQ_status start();
  KSQ_status control(u32 selector, u64 argument, void* result);

  KSQ_status set_callback(KSQ_interrupt_handler callback, void* context);  // called while words wait
  void wake();                             // the block has been without power
  void acknowledge();                      // by the callback, when it has them all
  KSQ_status send(u32 word, u32 timeout);  // waits for room so many microseconds
  KSQ_status receive(u32* word);           // KSQ_ST_EMPTY
  void run_processor();                    // whose block it is

  const Side side;
  u32 line;
};

extern const KSQ_dev_method kMailbox32Methods[10];
constexpr Mailbox32::Mailbox32(const RegisterWindow& block, Side side, u32 line)
    : KSQ_dev_handle(block, kMailbox32Methods), side(side), line(line) {}
