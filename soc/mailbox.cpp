#include "soc/mailbox.h"

#include <stdexcept>

namespace soc {
namespace {

constexpr u64 kMaskSetRegister = 0x100, kMaskClearRegister = 0x104, kControlRegister = 0x108,
              kMessageRegisters = 0x800;
constexpr u64 kMessageStride = 0x20;  // two words for writing, two for reading

// Bits of the interrupt mask. Queues 0 and 1 connect the coprocessor with the host. The other queues belong to links
// with other coprocessors, and their bits follow a different pattern.
constexpr u32 not_full_bit(unsigned queue) { return 1u << (queue < 2 ? 8 * queue : 4 * queue + 8); }
constexpr u32 non_empty_bit(unsigned queue) { return 1u << (queue < 2 ? 8 * queue + 4 : 4 * queue + 10); }

}  // namespace

Mailbox::Mailbox(std::vector<MessageQueue*> queues) : queues_(std::move(queues)), enabled_(queues_.size()) {}

bool Mailbox::has_reader_interrupt(unsigned queue) const {
  return !queues_[queue]->is_empty() && !(mask_ & non_empty_bit(queue));
}

bool Mailbox::is_writer_interrupt_pending(unsigned queue) const {
  return !queues_[queue]->is_full() && !(mask_ & not_full_bit(queue));
}

Mailbox::Control Mailbox::control(unsigned queue) const {
  const MessageQueue& messages = *queues_[queue];
  Control control;
  control.enabled = enabled_[queue];
  control.full = messages.is_full();
  control.empty = messages.is_empty();
  control.overflow = messages.has_overflowed();
  control.underflow = messages.has_underflowed();
  return control;
}

void Mailbox::power_off() {
  mask_ = ~0u;
  enabled_.assign(enabled_.size(), false);
  if (on_mask_change) on_mask_change();
}

u64 Mailbox::read(u64 offset, int) {
  if (offset == kMaskSetRegister || offset == kMaskClearRegister) return mask_;
  if (const u64 queue = (offset - kControlRegister) / 4; queue < queues_.size())
    return control(static_cast<unsigned>(queue)).word;
  if (const u64 queue = (offset - kMessageRegisters) / kMessageStride;
      queue < queues_.size() && offset & 0x10)
    return queues_[queue]->read_word(offset / 8 & 1);
  return 0;
}

void Mailbox::write(u64 offset, int, u64 value) {
  if (offset == kMaskSetRegister || offset == kMaskClearRegister) {
    const u32 bits = static_cast<u32>(value);
    mask_ = offset == kMaskSetRegister ? mask_ | bits : mask_ & ~bits;
    if (on_mask_change) on_mask_change();
  } else if (const u64 queue = (offset - kControlRegister) / 4; queue < queues_.size()) {
    enabled_[queue] = value & 1;
  } else if (const u64 queue = (offset - kMessageRegisters) / kMessageStride;
             queue < queues_.size() && !(offset & 0x10)) {
    queues_[queue]->write_word(offset / 8 & 1, value);
  }
}

}  // namespace soc
