#include <cstdlib>
#include <new>
#include <utility>

#include "kernel/core/interrupts.h"
#include "kernel/devices/interrupt_dispatch.h"
#include "kernel/devices/interrupt_lines.h"
#include "kernel/devices/method_run.h"
#include "kernel/power/power.h"

// The number behind a method is its position in the table.
KSQ_METHODS kInterruptControllerMethods[18] = {
    method<&InterruptController::control>,           // 0
    _ksq_dev_bad_method,                             //
    _ksq_dev_bad_method,                             //
    method<&InterruptController::dispatch>,          // 3
    method<&InterruptController::current>,           // 4
    method<&InterruptController::set_enabled>,       // 5
    method<&InterruptController::raise>,             // 6
    method<&InterruptController::attach>,            // 7
    _ksq_dev_bad_method,                             //
    method<&InterruptController::configure>,         // 9
    _ksq_dev_bad_method,                             //
    _ksq_dev_bad_method,                             //
    _ksq_dev_bad_method,                             //
    _ksq_dev_bad_method,                             //
    _ksq_dev_bad_method,                             //
    _ksq_dev_bad_method,                             //
    _ksq_dev_bad_method,                             //
    method<&InterruptController::is_being_handled>,  // 17
};

namespace {
using Reset = WordRegister<0x808>;
using SoftwareInterruptSetRegister = WordRegister<0x900>;
using SoftwareInterruptClearRegister = WordRegister<0x980>;
using LineMaskSetRegister = WordRegister<0xA00>;  // a bit for each external line
using LineMaskClearRegister = WordRegister<0xA80>;
using FirstConfigurationRegister = WordRegister<0xC00>;
using SecondConfigurationRegister = WordRegister<0xC04>;
using PendingFiqs = WordRegister<0xC0C>;
using GroupMaskSetRegister = WordRegister<0xC10>;
using GroupMaskClearRegister = WordRegister<0xC18>;

constexpr u32 kDefaultConfiguration = 10, kGroupMaskBit = 2, kLineMaskWordCount = 4, kHandlerBucketCount = 19;
constexpr u32 kLineCountByType[8] = {0, 128, 0, 0, 12, 0, 1024, 16};  // number of lines of each type

// Reduces a line's specifier to its type and number, as used in the controller's tables. A line of a group gets the
// number of the group's first line. Returns 0 if the controller does not have the line.
u32 line_without_flags(u32 specifier) {
  const InterruptSpecifier given{specifier};
  const u32 type = given.type, line = given.line;
  if (line >= kLineCountByType[type]) return 0;
  const u32 first_of_group = line / InterruptSpecifier::kGroupSize * InterruptSpecifier::kGroupSize;
  InterruptSpecifier known;
  known.type = type;
  known.line = type == InterruptSpecifier::group ? first_of_group : line;
  return known.word;
}

// Each external line has a bit in several groups of registers. Returns the offset of the word with this bit, which is
// the same in each group.
u64 mask_word_offset(InterruptSpecifier line) { return line.line / 32 * 4; }

// The offsets of the registers that mask and unmask a line, and the line's bit in them. 0: the controller cannot mask
// the line.
struct LineMask {
  u64 set = 0, clear = 0;
  u32 bit = 0;
};
LineMask mask_bit_of(InterruptSpecifier line) {
  const u64 row = mask_word_offset(line);
  const u64 group = line.line / InterruptSpecifier::kGroupSize * 4;
  switch (line.type) {
    case InterruptSpecifier::external:
      return {LineMaskSetRegister::offset + row, LineMaskClearRegister::offset + row, 1u << line.line % 32};
    case InterruptSpecifier::group:
      return {GroupMaskSetRegister::offset + group, GroupMaskClearRegister::offset + group, kGroupMaskBit};
    default: return {};
  }
}
}  // namespace

KSQ_status InterruptController::start(u32 state) {
  if (const KSQ_status status = KSQ_dev_map_registers(this)) return status;
  if (!handlers_.buckets)
    if (const KSQ_status status = _ksq_hash_table_init(&handlers_, kHandlerBucketCount, nullptr))
      return status;
  current_ = nullptr;
  for (u32& mask : saved_masks_) mask = ~0u;
  resume(state);
  return KSQ_ST_OK;
}

KSQ_status InterruptController::reset() {
  if (const KSQ_status status = KSQ_dev_map_registers(this)) return status;
  for (const u32 level : {1, 0}) {
    write(*this, Reset{level});
    read<Reset>(*this);
  }
  return KSQ_ST_OK;
}

void InterruptController::suspend(u32 state) {
  const Registers registers(*this);
  for (u32 i = 0; i < kLineMaskWordCount; ++i)
    saved_masks_[i] = read<LineMaskSetRegister>(registers, 4 * i).word;
  if (state >= 9 || _ksq_power_state_being_entered() == KSQ_POWER_NAP) return;
  for (u32 i = 0; i < kLineMaskWordCount; ++i) write(registers, LineMaskSetRegister{~0u}, 4 * i);
  for (u32 i = 0; i < 2; ++i) write(registers, GroupMaskSetRegister{kGroupMaskBit}, 4 * i);
  // Reads all pending interrupts, so that none of them is left. The loop must end at the mailbox's line, which cannot
  // be masked and stays pending until its message is read.
  while (const u32 pending = read<PendingLine>(registers).word)
    if (InterruptSpecifier{pending}.type == InterruptSpecifier::mailbox) break;
}

void InterruptController::resume(u32 state) {
  const Registers registers(*this);
  for (u32 i = 0; i < kLineMaskWordCount; ++i) {
    write(registers, LineMaskSetRegister{saved_masks_[i]}, 4 * i);
    write(registers, LineMaskClearRegister{~saved_masks_[i]}, 4 * i);
  }
  write(registers, FirstConfigurationRegister{kDefaultConfiguration});
  write(registers, SecondConfigurationRegister{kDefaultConfiguration});
  if (state > 8) return;
  for (u32 i = 0; i < 2; ++i) write(registers, GroupMaskClearRegister{kGroupMaskBit}, 4 * i);
}

KSQ_status InterruptController::control(u32 selector, u64 argument, void* result) {
  switch (selector) {
    case KSQ_DEV_INIT: return start(static_cast<u32>(argument));
    case KSQ_DEV_STOP: return KSQ_ST_OK;
    case KSQ_DEV_RESET: return reset();
    case KSQ_DEV_IDLE: suspend(static_cast<u32>(argument)); return KSQ_ST_OK;
    case KSQ_DEV_WAKE: resume(static_cast<u32>(argument)); return KSQ_ST_OK;
    default: return _ksq_dev_common_control(kInterruptControllerMethods, selector, argument, result);
  }
}

void InterruptController::dispatch(u32 kind) {
  if (kind == kFiq) {
    if (read<PendingFiqs>(*this).word) _ksq_crashlog_fatal();
    return;
  }
  while (_ksq_is_irq_pending()) handle_next();
}

u32 InterruptController::current() const { return current_ ? current_->line : kNoLine; }
bool InterruptController::is_being_handled(u32 specifier) const {
  return current_ && current_->line == line_without_flags(specifier);
}

bool InterruptController::set_enabled(u32 specifier, bool on) {
  const u32 line = line_without_flags(specifier);
  const LineMask mask = mask_bit_of({line});
  if (!mask.bit) return false;
  if (line == current()) return std::exchange(unmasked_after_, on ? mask.bit : 0);
  const Registers registers(*this);
  const bool was_masked = read<InterruptLineBits>(registers, mask.set).word & mask.bit;
  write(registers, InterruptLineBits{mask.bit}, on ? mask.clear : mask.set);
  return !was_masked;
}

KSQ_status InterruptController::raise(u32 specifier) {
  const InterruptSpecifier line{line_without_flags(specifier)};
  if (line.type != InterruptSpecifier::external) return KSQ_ST_INVALID;
  const Handler* handler = find(line.word);
  if (!handler || !handler->function || !handler->clear_register) return KSQ_ST_BAD_STATE;
  write(*this, SoftwareInterruptSetRegister{handler->bit}, mask_word_offset(line));
  return KSQ_ST_OK;
}

KSQ_status InterruptController::attach(u32 specifier, KSQ_interrupt_handler function, void* context) {
  Handler* handler;
  if (const KSQ_status status = find_or_create_handler(specifier, &handler)) return status;
  const InterruptGuard off;
  handler->function = function;
  handler->context = context;
  return KSQ_ST_OK;
}

KSQ_status InterruptController::configure(u32 specifier, u32 flags) {
  constexpr u32 kSupportedFlags = 0xF00, kUnsupportedFlags = 0xFF;
  const u32 line = line_without_flags(specifier);
  if (!line) return KSQ_ST_INVALID;
  if (flags & kSupportedFlags) {
    Handler* handler = find(line);
    if (!handler && flags & kSoftwareRaisedFlag)
      if (const KSQ_status status = find_or_create_handler(line, &handler)) return status;
    const bool is_external = InterruptSpecifier{line}.type == InterruptSpecifier::external;
    const bool is_raised = is_external && flags & kSoftwareRaisedFlag;
    if (handler)
      handler->clear_register =
          is_raised ? SoftwareInterruptClearRegister::offset + mask_word_offset({line}) : 0;
  }
  return flags & kUnsupportedFlags ? KSQ_ST_BAD_STATE : KSQ_ST_OK;
}

InterruptController::Handler* InterruptController::find_unmanaged_handler(u32 line) {
  const auto* node = _ksq_hash_table_find(&handlers_, line);
  return node ? reinterpret_cast<Handler*>(node->value) : nullptr;
}

KSQ_status InterruptController::find_or_create_handler(u32 specifier, Handler** handler) {
  const u32 line = line_without_flags(specifier);
  if (!line) return KSQ_ST_INVALID;
  *handler = find(line);
  if (*handler) return KSQ_ST_OK;
  void* const memory = malloc(sizeof(Handler));
  if (!memory) return KSQ_ST_NO_MEMORY;
  const LineMask mask = mask_bit_of({line});
  *handler = new (memory) Handler{.unmask = mask.clear, .bit = mask.bit, .line = line};
  if (Handler** const place = handler_slot(line)) {
    *place = *handler;
    return KSQ_ST_OK;
  }
  const KSQ_status status = _ksq_hash_table_insert(&handlers_, line, reinterpret_cast<u64>(*handler));
  if (status != KSQ_ST_OK) free(*handler);
  return status;
}
