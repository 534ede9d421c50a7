#include "display/cpu/mailbox_handler.h"

#include <algorithm>

#include "display/library/log.h"
#include "display/library/trace.h"
#include "kernel/host/crashlog.h"

using GXV::M3Hal_v1;

void MailboxHandler::init(M3Hal_v1& hal, u32 line) {
  hal_ = &hal;
  gate_.init("gxv_mailbox", 16384, 18);
  interrupt_.init<&MailboxHandler::handle_interrupts, &MailboxHandler::irq_filter>(*this, gate_, line);
}

void MailboxHandler::enable_interrupts(u32 mask) {
  if (std::exchange(mask_, mask) != mask) hal_->set_int_enable(mask);
}

void MailboxHandler::set_enable(bool on) {
  gate_.runAction([&] {
    is_enabled_ = on;
    if (on) {
      enable_interrupts(M3Hal_v1::kEmpty);
      interrupt_.enable();
      return;
    }
    interrupt_.disable();
    enable_interrupts(0);
    __atomic_store_n(&pending_, 0, __ATOMIC_RELAXED);
    flush(M3Hal_v1::outbox);
    flush(M3Hal_v1::inbox);
    waiting_.clear();
    disabled();
  });
}

void MailboxHandler::flush(M3Hal_v1::Mailbox mailbox) {
  constexpr u32 kPlaces = 4;
  hal_->write_control(mailbox, 1);
  if (mailbox == M3Hal_v1::outbox) receive();  // it may say why it has stopped
  for (u32 i = 0; i < kPlaces && !(hal_->status(mailbox) & M3Hal_v1::kEmpty); ++i) hal_->read(mailbox);
  hal_->write_control(mailbox, 0);
}

bool MailboxHandler::irq_filter() {
  const u32 raised = hal_->take_interrupts() & mask_;
  return __atomic_or_fetch(&pending_, raised, __ATOMIC_SEQ_CST);
}

void MailboxHandler::handle_interrupts() {
  const u32 pending = __atomic_exchange_n(&pending_, 0, __ATOMIC_SEQ_CST);
  if (!is_enabled_) return;
  if (pending & M3Hal_v1::kEmpty) receive();
  send_waiting();
}

// To the processor. While something waits for room there, it is not listened to: it would only have more to say.

bool MailboxHandler::send_gated(u32 message) { return is_enabled_ && waiting_.add(message); }

void MailboxHandler::send_waiting() {
  for (; !waiting_.is_empty(); waiting_.drop_oldest()) {
    const u32 status = hal_->status(M3Hal_v1::inbox);
    if (status & M3Hal_v1::kFull) break;
    if (status & M3Hal_v1::kOverflow) {
      log_error("%s: mailbox overflow\n", "inbox_empty_irq_gated");
      break;
    }
    hal_->write(M3Hal_v1::inbox, waiting_[0]);
    trace(0x3180'0178, waiting_[0]);
  }
  enable_interrupts(waiting_.is_empty() ? M3Hal_v1::kEmpty : M3Hal_v1::kHasRoom);
}

// From the processor

void MailboxHandler::receive() {
  constexpr u32 kPlaces = 4;
  for (u32 i = 0; i < kPlaces; ++i) {
    const u32 status = hal_->status(M3Hal_v1::outbox);
    if (status & M3Hal_v1::kEmpty) return;
    if (status & M3Hal_v1::kUnderflow)
      return log_error("%s: mailbox underflow\n", "outbox_not_empty_irq_gated");
    outbox_read_callback(hal_->read(M3Hal_v1::outbox));
  }
}

u32 MailboxHandler::take_drops(u32 counter) const {
  const u32 drops = hal_->read_data(counter);
  if (drops) hal_->write_data(counter, 0);
  return drops;
}
void MailboxHandler::report_drops() {
  const u32 drops = take_drops(memory_.drop_counters);
  if (const u32 items = drops & 0xFFFF)
    log_error("%s: %u OutCmdQ items dropped because queue was full\n", "outbox_read_callback", items);
  if (const u32 items = drops >> 16)
    log_error("%s: %u OutCmdQ items dropped because print buffer was full\n", "outbox_read_callback", items);
}

void MailboxHandler::outbox_read_callback(u32 message) {
  report_drops();
  trace(0x3180'0174, message);
  const u32 index = message % kSlots;
  const Slot slot{hal_->read_data(memory_.slots + index * sizeof(u32))};
  if (slot.command == kFatal || (slot.command == kLogLine && prints)) return print(index, slot);
  if (slot.command != kLogLine && !serve(slot))
    log_error("%s: unexpected command: %d\n", __func__, u32{slot.command});
  complete_command(index);
}

bool MailboxHandler::check_bounds(u32 offset, u32 length) {
  if (offset + length <= kSlots) return true;
  log_error("GXV: %s: offset (0x%x) or length (0x%x) out of bounds (0x%x-0x%x)\n", __func__, offset, length,
            0, kSlots);
  return false;
}

void MailboxHandler::print(u32 index, Slot slot) {
  const u32 first = slot.text, length = slot.length;
  if (!check_bounds(first, length)) {
    complete_command(index);
    return log_error("%s: message out of bounds (offset:0x%x length:%d)\n", "outbox_read_callback", first * 4,
                     length * 4);
  }
  std::array<u32, kSlots + 1> words{};
  for (u32 i = 0; i < length; ++i) words[i] = hal_->read_data(memory_.texts + (first + i) * sizeof(u32));
  std::string_view text = reinterpret_cast<const char*>(words.data());
  if (text.ends_with('\n')) text.remove_suffix(1);
  if (slot.command == kFatal && !slot.resets)
    KSQ_abort("%s firmware: %.*s", memory_.firmware, static_cast<int>(text.size()), text.data());
  if (slot.command == kLogLine) complete_command(index);
  log_error("%s firmware: %.*s\n", memory_.firmware, static_cast<int>(text.size()), text.data());
  if (slot.command == kFatal) KSQ_abort("FIXME: hook up to M3 reset");
}

// Its number tells the processor that the slot is free again.
void MailboxHandler::complete_command(u32 index) {
  const u32 place = memory_.slots + index * static_cast<u32>(sizeof(u32));
  Slot slot{hal_->read_data(place)};
  slot.is_done = 1;
  hal_->write_data(place, slot.word);
  if (send_gated(index)) return;
  slot.is_done = 0;
  hal_->write_data(place, slot.word);
}
