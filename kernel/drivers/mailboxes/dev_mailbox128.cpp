#include "kernel/drivers/mailboxes/dev_mailbox128.h"

#include <utility>

namespace {
using InterruptMaskSet = WordRegister<0x100>;  // reads as the interrupt mask; writing 1 masks an interrupt
using InterruptMaskClear = WordRegister<0x104>;
using PayloadWord = WordRegister<0, u64>;
using EndpointWord = WordRegister<8, u64>;
}  // namespace

MailboxLayout MailboxLayout::of(MailboxKind kind, u32 index, bool remote) {
  if (kind == MailboxKind::to_host) return {0x10C, 0x820, 0x830, 0x100, 0x1000};
  // The first mailbox has bits 0 and 4 of the mask. The others have four bits each, from bit 16 on.
  const u32 not_full_bit = index ? 1u << (4 * index + 12) : 1u << 0;
  const u32 non_empty_bit = index ? 1u << (4 * index + 14) : 1u << 4;
  if (index == 0 || remote) return {0x108, 0x800, 0x810, not_full_bit, non_empty_bit};
  return {0x10C + 4 * index, 0x820 + 32 * index, 0x830 + 32 * index, not_full_bit, non_empty_bit};
}

u32 MailboxRegisters::masked_interrupts() const { return read<InterruptMaskSet>(registers_).word; }
void MailboxRegisters::mask(u32 bits) const { write(registers_, InterruptMaskSet{bits}); }
void MailboxRegisters::unmask(u32 bits) const { write(registers_, InterruptMaskClear{bits}); }

void MailboxRegisters::send(const MailboxMessage& message) const {
  const Registers registers = registers_;
  const u64 place = layout_.send;
  const EndpointWord second{static_cast<u32>(message.endpoint)};
  write(registers, PayloadWord{message.payload}, place);
  write_release(registers, second, place);
}

MailboxMessage MailboxRegisters::receive() const {
  MailboxMessage message;
  message.payload = read<PayloadWord>(registers_, layout_.receive).word;
  message.endpoint = read<EndpointWord>(registers_, layout_.receive).word;
  return message;
}

void SavedMailboxSettings::save(const MailboxRegisters& side) {
  control_ = side.control().word;
  mask_ = side.masked_interrupts();
}

void SavedMailboxSettings::restore(const MailboxRegisters& side, u32 bits) {
  if (const u32 control = std::exchange(control_, 0)) {
    side.set_control(control);
    side.mask(bits & mask_);
    side.unmask(bits & ~mask_);
  }
}
