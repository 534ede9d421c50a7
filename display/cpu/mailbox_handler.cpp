#include "display/cpu/mailbox_handler.h"

#include <algorithm>
#include <array>
#include <string_view>

#include "display/library/log.h"
#include "kernel/crash.h"

using GXV::MailboxHal;

namespace {
template <typename Handle>
void read_all(const MailboxHal& mailbox, const char* reader, const Handle& handle) {
  for (u32 i = 0; i < MailboxHal::capacity(); ++i) {
    const u32 status = mailbox.status();
    if (status & MailboxHal::kEmpty) return;
    if (status & MailboxHal::kUnderflow) {
      log_error("%s: mailbox underflow\n", reader);
      return;
    }
    handle(mailbox.read());
  }
}
}  // namespace

void MailboxHandler::init(GXV::M3Hal_v1& hal, u32 line) {
  hal_ = &hal;
  gate.init("gxv_mailbox", 16384, 18);
  hal.set_int_enable(0);  // if only this image has restarted, its interrupts are still enabled
  interrupt_.init<&MailboxHandler::handle_interrupts, &MailboxHandler::irq_filter>(*this, gate, line);
}

void MailboxHandler::enable_interrupts(u32 mask) {
  if (std::exchange(mask_, mask) != mask) hal_->set_int_enable(mask);
}

void MailboxHandler::set_enable_gated(bool on) {
  is_enabled_ = on;
  if (on) {
    enable_interrupts(MailboxHal::kEmpty);
    interrupt_.enable();
    return;
  }
  interrupt_.disable();
  enable_interrupts(0);
  __atomic_store_n(&pending_, 0, __ATOMIC_RELAXED);
  MailboxHal outbox = hal_->outbox0(), inbox = hal_->inbox0();
  outbox.write_control(1);
  receive();  // the last messages may contain the reason why the processor has stopped
  outbox.write_control(0);
  inbox.write_control(1);
  read_all(inbox, "flush_gated", [](u32) {});
  inbox.write_control(0);
  waiting_.clear();
}

void MailboxHandler::set_outbox_enabled_gated(bool on) {
  if (std::exchange(reads_outbox_, on) && !on) __atomic_add_fetch(&generation_, 1, __ATOMIC_RELAXED);
}

bool MailboxHandler::irq_filter() {
  const u32 raised = hal_->read_and_clear_interrupts() & mask_;
  return __atomic_or_fetch(&pending_, raised, __ATOMIC_SEQ_CST);
}

void MailboxHandler::handle_interrupts() {
  const u32 pending = __atomic_exchange_n(&pending_, 0, __ATOMIC_SEQ_CST);
  if (!is_enabled_) return;
  if (pending & MailboxHal::kEmpty) receive();
  send_pending_messages();
}

// Queues a message to the processor's inbox. While the inbox is full, no messages are read from the processor's outbox,
// because their answers would need even more room.

bool MailboxHandler::send_gated(u32 message) { return is_enabled_ && waiting_.add(message); }

void MailboxHandler::send_pending_messages() {
  MailboxHal inbox = hal_->inbox0();
  for (; !waiting_.is_empty(); waiting_.drop_oldest()) {
    const u32 status = inbox.status();
    if (status & MailboxHal::kFull) break;
    if (status & MailboxHal::kOverflow) {
      log_error("%s: mailbox overflow\n", "inbox_empty_irq_gated");
      break;
    }
    inbox.write(waiting_[0]);
    message_sent(waiting_[0]);
  }
  enable_interrupts(waiting_.is_empty() ? MailboxHal::kEmpty : MailboxHal::kHasSpace);
}

// --- Messages from the processor -------------------------------------------------------------------------------------

void MailboxHandler::receive() {
  if (!reads_outbox_) return;
  read_all(hal_->outbox0(), "outbox_not_empty_irq_gated",
           [this](u32 message) { outbox_read_callback(message); });
}

u32 MailboxHandler::read_and_clear_drop_count(u32 counter) const {
  const u32 drops = hal_->read_data(counter);
  if (drops) hal_->write_data(counter, 0);
  return drops;
}
void MailboxHandler::log_dropped_messages() {
  const u32 drops = read_and_clear_drop_count(memory_.drop_counters);
  if (const u32 items = drops & 0xFFFF)
    log_error("%s: %u OutCmdQ items dropped because queue was full\n", "outbox_read_callback", items);
  if (const u32 items = drops >> 16)
    log_error("%s: %u OutCmdQ items dropped because print buffer was full\n", "outbox_read_callback", items);
}

void MailboxHandler::outbox_read_callback(u32 message) {
  log_dropped_messages();
  const u32 index = message % kSlotCount;
  const Slot slot{hal_->read_data(memory_.slots + index * sizeof(u32))};
  if (slot.command == kReportFatalError || (slot.command == kPrintLogLine && prints)) {
    print(index, slot);
    return;
  }
  if (slot.command != kPrintLogLine && !handle_command(slot))
    log_error("%s: unexpected command: %d\n", __func__, u32{slot.command});
  complete_command(index);
}

bool MailboxHandler::check_bounds(u32 offset, u32 length) {
  if (offset + length <= kSlotCount) return true;
  log_error("GXV: %s: offset (0x%x) or length (0x%x) out of bounds (0x%x-0x%x)\n", __func__, offset, length,
            0, kSlotCount);
  return false;
}

void MailboxHandler::print(u32 index, Slot slot) {
  const u32 first = slot.text, length = slot.length;
  if (!check_bounds(first, length)) {
    complete_command(index);
    log_error("%s: message out of bounds (offset:0x%x length:%d)\n", "outbox_read_callback", first * 4,
              length * 4);
    return;
  }
  std::array<u32, kSlotCount + 1> words{};
  for (u32 i = 0; i < length; ++i) words[i] = hal_->read_data(memory_.texts + (first + i) * sizeof(u32));
  std::string_view text = reinterpret_cast<const char*>(words.data());
  if (text.ends_with('\n')) text.remove_suffix(1);
  if (slot.command == kReportFatalError && !slot.resets)
    KSQ_abort("%s firmware: %.*s", memory_.firmware, static_cast<int>(text.size()), text.data());
  if (slot.command == kPrintLogLine) complete_command(index);
  log_error("%s firmware: %.*s\n", memory_.firmware, static_cast<int>(text.size()), text.data());
  if (slot.command == kReportFatalError) KSQ_abort("FIXME: hook up to M3 reset");
}

// Gives the slot back to the processor, which may then use it again.
void MailboxHandler::complete_command(u32 index) {
  const u32 place = memory_.slots + index * static_cast<u32>(sizeof(u32));
  Slot slot{hal_->read_data(place)};
  slot.is_done = 1;
  hal_->write_data(place, slot.word);
  if (send_gated(index)) return;
  slot.is_done = 0;
  hal_->write_data(place, slot.word);
}
