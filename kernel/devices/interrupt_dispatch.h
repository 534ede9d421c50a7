// Dispatches a pending line to its handler. The code is inlined at the interrupt entry, since every interrupt executes
// it.
#pragma once
#include <iterator>

#include "kernel/devices/dev_kic.h"
#include "kernel/devices/interrupt_lines.h"

union PendingLine {  // reading returns the next pending line and masks it
  static constexpr u64 offset = 0x81C;
  u32 word = 0;
};
union InterruptLineBits {  // for registers with a bit per line
  static constexpr u64 offset = 0;
  u32 word = 0;
};

// A line's handler, and the offsets of the registers that control the line.
struct InterruptController::Handler {
  KSQ_interrupt_handler function = nullptr;
  void* context = nullptr;
  // Offset of the register that clears a line raised by software; 0: the line is raised by hardware.
  u64 clear_register = 0;
  u64 unmask = 0;
  u32 bit = 0;  // the line's bit in these registers; 0: the controller cannot mask the line
  u32 line;
};

inline InterruptController::Handler** InterruptController::handler_slot(u32 line) {
  const u32 type = line >> 16, number = line & 0xFFFF;
  if (type == InterruptSpecifier::external) [[likely]]
    return &external_[number % std::size(external_)];
  if (type == InterruptSpecifier::group)
    return &groups_[number / InterruptSpecifier::kGroupSize % std::size(groups_)];
  if (type == InterruptSpecifier::mailbox) return &mailboxes_[number % std::size(mailboxes_)];
  return nullptr;
}

// Returns the handler of a line. Needs no lock, since handlers are only added, at the end of their list.
inline InterruptController::Handler* InterruptController::find(u32 line) {
  Handler** const place = handler_slot(line);
  return place ? *place : find_unmanaged_handler(line);
}

// A line without a handler stays masked, and so does a line that its handler has disabled.
inline void InterruptController::handle_next() {
  const u32 line = read<PendingLine>(*this).word;
  const Handler* const handler = find(line);
  if (!handler || !handler->function) return;
  if (handler->clear_register) write(*this, InterruptLineBits{handler->bit}, handler->clear_register);
  current_ = handler;
  unmasked_after_ = handler->bit;
  handler->function(handler->context);
  current_ = nullptr;
  if (const u32 bit = unmasked_after_) write(*this, InterruptLineBits{bit}, handler->unmask);
}
