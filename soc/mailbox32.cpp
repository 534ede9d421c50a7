#include "soc/mailbox32.h"

#include "chip/mailbox32.h"

namespace soc {

void Mailbox32::send(u32 word) {
  outbox_.push_back(word);
  update_interrupt_line();
}

void Mailbox32::power_off() {
  inbox.clear();
  outbox_.clear();
  enabled_ = 0;
  update_interrupt_line();
}

// Acknowledging the interrupt has no effect while the outbox contains words.
void Mailbox32::update_interrupt_line() {
  Mailbox32Interrupts pending;
  pending.outbox_not_empty = !outbox_.empty();
  chip_.set_interrupt_line(line_, enabled_ & pending.word);
}

u64 Mailbox32::read(u64 offset, int) {
  Mailbox32Status status;
  switch (offset) {
    case Mailbox32EnabledInterrupts::offset: return enabled_;
    case Mailbox32Status::offset:
      status.full = inbox.size() >= kMailbox32Depth;
      status.empty = inbox.empty();
      return status.word;
    case Mailbox32Status::offset + kMailbox32Stride:
      status.full = outbox_.size() >= kMailbox32Depth;
      status.empty = outbox_.empty();
      return status.word;
    case Mailbox32ReadData::offset + kMailbox32Stride: {
      if (outbox_.empty()) return 0;
      const u32 word = outbox_.front();
      outbox_.pop_front();
      update_interrupt_line();
      return word;
    }
    default: return 0;
  }
}

void Mailbox32::write(u64 offset, int, u64 value) {
  const u32 word = static_cast<u32>(value);
  if (offset == ProcessorControl::offset && word & 1 && on_run) on_run();
  if (offset == Mailbox32EnabledInterrupts::offset) enabled_ = word;
  if (offset == Mailbox32WriteData::offset && inbox.size() < kMailbox32Depth) {
    inbox.push_back(word);
    if (on_word_received) on_word_received();
  }
  update_interrupt_line();
}

}  // namespace soc
