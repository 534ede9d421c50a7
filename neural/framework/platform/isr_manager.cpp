/*
 * Keeps the handlers of each interrupt number in linked lists and calls them when the interrupt is
 * served. Each slot owns a fixed array of records, which move between a free list and an active
 * list as handlers come and go. add() and Unregister() change these lists with interrupts masked,
 * because call_handlers() walks the active list in interrupt context. The counters that it updates
 * are printed by Stats().
 */
#include "neural/framework/platform/isr_manager.h"

#include "common/fields.h"
#include "kernel/core/interrupts.h"
#include "neural/framework/objects/logger.h"

namespace {
// Identifies a registered handler to callers and to the host's tools.
union InterruptHandlerIdentifier {
  u32 word;
  Field32<0, 7> record;  // number of the handler's record, starting at 1
  Field32<8, 15> slot;
  Field32<16, 23> line;
};
}  // namespace

CISRManager::CISRManager(const char* name, CObject* parent) : CObject(name, parent) { instance = this; }

// Each record is pushed onto the front of the free list, so the last one is handed out first. For
// interrupt 40 the line is 1 and the slot is 8, and the first identifier given out is 0x10805, for
// record 5.
void CISRManager::allocate_records(Slot& slot, u32 number) {
  slot.records.reset(new Record[kHandlersPerInterrupt]());
  for (u32 i = 0; i < kHandlersPerInterrupt; ++i) {
    InterruptHandlerIdentifier identifier{};
    identifier.record = i + 1;
    identifier.slot = number % kInterruptsPerGroup;
    identifier.line = number / kInterruptsPerGroup;
    slot.records[i].identifier = identifier.word;
    slot.records[i].next = std::exchange(slot.free, &slot.records[i]);
  }
}

u32 CISRManager::add(u32 number, Handler handler, HandlerWithInterruptNumber number_handler, void* argument) {
  ZQM_ASSERT(number < std::size(slots_));
  Slot& slot = slots_[number];
  // Memory is allocated before interrupts are masked, and only once per slot, since records are
  // reused and not released.
  if (!slot.records) allocate_records(slot, number);
  const InterruptGuard alone;
  Record* const record = slot.free;
  if (!record) return 0;
  slot.free = record->next;
  *record = {record->identifier, slot.active, handler, number_handler, argument, 0};
  slot.active = record;
  ++slot.registered;
  return record->identifier;
}

// An identifier that isn't active changes nothing. This includes 0, the result of a failed
// registration, because record numbers start at 1.
void CISRManager::Unregister(u32 identifier) {
  const InterruptHandlerIdentifier which{identifier};
  ZQM_ASSERT(which.slot < kInterruptsPerGroup);
  if (which.line >= kGroupCount) return;
  Slot& slot = slots_[which.line * kInterruptsPerGroup + which.slot];
  const InterruptGuard alone;
  for (Record** link = &slot.active; *link; link = &(*link)->next) {
    Record& record = **link;
    if (record.identifier != identifier) continue;
    *link = record.next;
    // A handler may remove the one that is due next. Moving `next` on keeps call_handlers() from
    // following a record into the free list.
    if (slot.next == &record) slot.next = record.next;
    record.next = std::exchange(slot.free, &record);
    --slot.registered;
    return;
  }
}

// All handlers are called, even after one has accepted the interrupt. A handler registered during
// the call goes to the front of the list and is first called at the next interrupt.
bool CISRManager::call_handlers(u32 number) {
  ++served_[number / kInterruptsPerGroup];
  Slot& slot = slots_[number];
  ++slot.served;
  bool was_handled = false;
  for (Record* record = slot.active; record; record = slot.next) {
    slot.next = record->next;
    const int result = record->handler ? record->handler(record->argument)
                                       : record->number_handler(record->argument, static_cast<int>(number));
    if (!result) continue;
    // The record can still be written if the handler has just unregistered itself, because its
    // memory stays with the slot.
    ++record->handled;
    was_handled = true;
  }
  return was_handled;
}

void CISRManager::Stats(PrintFunction out, const char* title, bool is_delimited) const {
  if (!out) return;
  if (is_delimited) StringDelimiter(out, title);
  out("  Interrupts enabled: %s\n", KSQ_are_interrupts_enabled() ? "YES" : "NO");
  out("  IRQs lines = %d\n", static_cast<int>(kGroupCount));
  for (u32 number = 0; number < std::size(slots_); ++number) {
    const u32 line = number / kInterruptsPerGroup, place = number % kInterruptsPerGroup;
    if (!place) out("  Line %d IRQs = %zu\n", static_cast<int>(line), std::size_t{served_[line]});
    const Slot& slot = slots_[number];
    // A slot without handlers is still listed if it was served before.
    if (slot.registered || slot.served)
      out("    [%02d][%02d] count = %zu - registered callbacks = %zu\n", static_cast<int>(line),
          static_cast<int>(place), std::size_t{slot.served}, std::size_t{slot.registered});
  }
  if (is_delimited) StringDelimiter(out, nullptr);
}

void CISRManager::Info(PrintFunction out) const {
  CObject::Info(out);
  Stats(out, nullptr, false);
}
