#include "soc/interrupt_controller.h"

#include <bit>
#include <stdexcept>
#include <string>

namespace soc {
namespace {

enum RegisterId {
  kNone,
  kReset,
  kEvent,
  kRaise,
  kClearRaised,
  kMaskSet,
  kMaskClear,
  kConfiguration,
  kPendingFiqs,
  kGroupMaskSet,
  kGroupMaskClear
};

struct Register {
  RegisterId name = kNone;
  u64 offset = 0;
  u32 count = 0;  // number of consecutive words
};
constexpr Register kRegisters[] = {
    {kReset, 0x808, 1},          {kEvent, 0x81C, 1},       {kRaise, 0x900, 4},
    {kClearRaised, 0x980, 4},    {kMaskSet, 0xA00, 4},     {kMaskClear, 0xA80, 4},
    {kConfiguration, 0xC00, 2},  {kPendingFiqs, 0xC0C, 1}, {kGroupMaskSet, 0xC10, 2},
    {kGroupMaskClear, 0xC18, 2},
};

Register find(u64 offset) {
  for (const Register& reg : kRegisters)
    if ((offset - reg.offset) / 4 < reg.count) return reg;
  return {};
}

constexpr u32 kGroupMask = 2;
constexpr u32 kMailboxLineCount = 12, kGroupLineCount = 16;

struct InterruptLine {
  InterruptController::LineType kind;
  u32 number;
};

InterruptLine parse(u32 specifier) {
  const InterruptLine line{static_cast<InterruptController::LineType>(specifier >> 16 & 7),
                           specifier & 0x3FF};
  using enum InterruptController::LineType;
  if ((line.kind == external && line.number < 128) ||
      (line.kind == mailbox && line.number < kMailboxLineCount) ||
      (line.kind == group && line.number < kGroupLineCount))
    return line;
  throw std::runtime_error("no such interrupt line: " + std::to_string(specifier));
}

void set_bit(u32& word, u32 bit, bool on) { word = (word & ~(1u << bit)) | u32{on} << bit; }

}  // namespace

void InterruptController::set_interrupt_line(u32 specifier, bool level) {
  const InterruptLine line = parse(specifier);
  switch (line.kind) {
    case LineType::external: set_bit(external_[line.number / 32], line.number % 32, level); break;
    case LineType::mailbox: set_bit(mailbox_, line.number, level); break;
    case LineType::group: set_bit(groups_[line.number / 8], line.number % 8, level); break;
  }
  update();
}

void InterruptController::connect(u32 specifier, bool is_connected) {
  const InterruptLine line = parse(specifier);
  if (line.kind != LineType::external) throw std::runtime_error("only external lines can be disconnected");
  set_bit(disconnected_[line.number / 32], line.number % 32, !is_connected);
  update();
}

void InterruptController::raise(u32 specifier) {
  const InterruptLine line = parse(specifier);
  if (line.kind != LineType::external) throw std::runtime_error("software raises external lines only");
  set_bit(raised_[line.number / 32], line.number % 32, true);
  update();
}

void InterruptController::set_pending_fiqs(u32 reason) {
  pending_fiqs_ = reason;
  if (fiq) fiq(pending_fiqs_ != 0);
}

bool InterruptController::is_masked(u32 specifier) const {
  const InterruptLine line = parse(specifier);
  switch (line.kind) {
    case LineType::external: return mask_[line.number / 32] >> line.number % 32 & 1;
    case LineType::group: return group_masked_[line.number / 8];
    case LineType::mailbox: break;
  }
  return false;
}

u32 InterruptController::next_pending() const {
  for (u32 i = 0; i < kExternalLineWordCount; ++i)
    if (const u32 pending = ((external_[i] & ~disconnected_[i]) | raised_[i]) & ~mask_[i])
      return specifier(LineType::external, 32 * i + static_cast<u32>(std::countr_zero(pending)));
  if (mailbox_) return specifier(LineType::mailbox, static_cast<u32>(std::countr_zero(mailbox_)));
  for (u32 i = 0; i < 2; ++i)
    if (groups_[i] && !group_masked_[i]) return specifier(LineType::group, 8 * i);
  return 0;
}

u32 InterruptController::acknowledge_next() {
  const u32 event = next_pending();
  if (!event) return 0;
  const InterruptLine line = parse(event);
  if (line.kind == LineType::external) set_bit(mask_[line.number / 32], line.number % 32, true);
  if (line.kind == LineType::group) group_masked_[line.number / 8] = true;
  update();
  return event;
}

void InterruptController::reset(u32 value) {
  reset_ = value;
  if (!(value & 1)) return;
  raised_.fill(0);
  mask_.fill(~0u);
  group_masked_.fill(true);
}

void InterruptController::power_off() {
  reset(1);
  reset_ = 0;
  configuration_ = {};
  update();
}

void InterruptController::update() {
  const bool level = next_pending() != 0;
  if (level == irq_level_) return;
  irq_level_ = level;
  if (irq) irq(level);
}

// Reading either register of a set/clear pair returns the state that both change.
u64 InterruptController::read(u64 offset, int) {
  const Register reg = find(offset);
  const u64 i = (offset - reg.offset) / 4;
  switch (reg.name) {
    case kEvent: return acknowledge_next();
    case kReset: return reset_;
    case kRaise:
    case kClearRaised: return raised_[i];
    case kMaskSet:
    case kMaskClear: return mask_[i];
    case kConfiguration: return configuration_[i];
    case kPendingFiqs: return pending_fiqs_;
    case kGroupMaskSet:
    case kGroupMaskClear: return group_masked_[i] ? kGroupMask : 0;
    case kNone: break;
  }
  return 0;
}

void InterruptController::write(u64 offset, int, u64 value) {
  const Register reg = find(offset);
  const u64 i = (offset - reg.offset) / 4;
  const u32 bits = static_cast<u32>(value);
  switch (reg.name) {
    case kReset: reset(bits); break;
    case kRaise: raised_[i] |= bits; break;
    case kClearRaised: raised_[i] &= ~bits; break;
    case kMaskSet: mask_[i] |= bits; break;
    case kMaskClear: mask_[i] &= ~bits; break;
    case kConfiguration: configuration_[i] = bits; break;
    case kGroupMaskSet: group_masked_[i] |= bits == kGroupMask; break;
    case kGroupMaskClear: group_masked_[i] &= bits != kGroupMask; break;
    case kEvent:
    case kPendingFiqs:
    case kNone: return;
  }
  update();
}

}  // namespace soc
