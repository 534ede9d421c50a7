#include "soc/interrupt_controller.h"

#include <bit>
#include <stdexcept>

namespace soc {
namespace {

constexpr u64 kReset = 0x808, kEvent = 0x81C, kRaise = 0x900, kClearRaised = 0x980, kMaskSet = 0xA00,
              kMaskClear = 0xA80, kConfiguration = 0xC00, kFast = 0xC0C, kGroupMaskSet = 0xC10,
              kGroupMaskClear = 0xC18;
constexpr u32 kGroupMask = 2;
constexpr u32 kMailboxLines = 12, kGroupLines = 16;

struct Line {
  InterruptController::Kind kind;
  u32 number;
};

Line parse(u32 specifier) {
  const Line line{static_cast<InterruptController::Kind>(specifier >> 16 & 7), specifier & 0x3FF};
  using enum InterruptController::Kind;
  if ((line.kind == external && line.number < 128) || (line.kind == mailbox && line.number < kMailboxLines) ||
      (line.kind == group && line.number < kGroupLines))
    return line;
  throw std::runtime_error("no such interrupt line: " + std::to_string(specifier));
}

void set_bit(u32& word, u32 bit, bool on) { word = (word & ~(1u << bit)) | u32{on} << bit; }

}  // namespace

void InterruptController::set_line(u32 specifier, bool level) {
  const Line line = parse(specifier);
  switch (line.kind) {
    case Kind::external: set_bit(external_[line.number / 32], line.number % 32, level); break;
    case Kind::mailbox: set_bit(mailbox_, line.number, level); break;
    case Kind::group: set_bit(groups_[line.number / 8], line.number % 8, level); break;
  }
  update();
}

void InterruptController::raise(u32 specifier) {
  const Line line = parse(specifier);
  if (line.kind != Kind::external) throw std::runtime_error("software raises external lines only");
  set_bit(raised_[line.number / 32], line.number % 32, true);
  update();
}

void InterruptController::set_fast(u32 reason) {
  fast_ = reason;
  if (fiq) fiq(fast_ != 0);
}

bool InterruptController::is_masked(u32 specifier) const {
  const Line line = parse(specifier);
  switch (line.kind) {
    case Kind::external: return mask_[line.number / 32] >> line.number % 32 & 1;
    case Kind::group: return group_masked_[line.number / 8];
    case Kind::mailbox: break;
  }
  return false;
}

u32 InterruptController::next_pending() const {
  for (u32 i = 0; i < kExternalWords; ++i)
    if (const u32 pending = (external_[i] | raised_[i]) & ~mask_[i])
      return specifier(Kind::external, 32 * i + static_cast<u32>(std::countr_zero(pending)));
  if (mailbox_) return specifier(Kind::mailbox, static_cast<u32>(std::countr_zero(mailbox_)));
  for (u32 i = 0; i < 2; ++i)
    if (groups_[i] && !group_masked_[i]) return specifier(Kind::group, 8 * i);
  return 0;
}

u32 InterruptController::take_event() {
  const u32 event = next_pending();
  if (!event) return 0;
  const Line line = parse(event);
  if (line.kind == Kind::external) set_bit(mask_[line.number / 32], line.number % 32, true);
  if (line.kind == Kind::group) group_masked_[line.number / 8] = true;
  return event;
}

void InterruptController::reset() {
  raised_.fill(0);
  mask_.fill(~0u);
  group_masked_.fill(true);
}

void InterruptController::update() {
  const bool level = next_pending() != 0;
  if (level == irq_level_) return;
  irq_level_ = level;
  if (irq) irq(level);
}

// Reading any register of a set-and-clear pair gives the state that both change.
u64 InterruptController::read(u64 offset, int) {
  const auto index = [&](u64 start, u32 count) {
    return offset - start < 4 * count ? (offset - start) / 4 : ~u64{0};
  };
  if (offset == kEvent) {
    const u32 event = take_event();
    update();
    return event;
  }
  if (offset == kFast) return fast_;
  if (offset == kReset) return reset_;
  for (const u64 start : {kRaise, kClearRaised})
    if (const u64 i = index(start, 4); i < 4) return raised_[i];
  for (const u64 start : {kMaskSet, kMaskClear})
    if (const u64 i = index(start, 4); i < 4) return mask_[i];
  for (const u64 start : {kGroupMaskSet, kGroupMaskClear})
    if (const u64 i = index(start, 2); i < 2) return group_masked_[i] ? kGroupMask : 0;
  if (const u64 i = index(kConfiguration, 2); i < 2) return configuration_[i];
  return 0;
}

void InterruptController::write(u64 offset, int, u64 value64) {
  const u32 value = static_cast<u32>(value64);
  const auto index = [&](u64 start, u32 count) {
    return offset - start < 4 * count ? (offset - start) / 4 : ~u64{0};
  };
  if (offset == kReset) {
    reset_ = value;
    if (value & 1) reset();
  } else if (const u64 i = index(kRaise, 4); i < 4) {
    raised_[i] |= value;
  } else if (const u64 i = index(kClearRaised, 4); i < 4) {
    raised_[i] &= ~value;
  } else if (const u64 i = index(kMaskSet, 4); i < 4) {
    mask_[i] |= value;
  } else if (const u64 i = index(kMaskClear, 4); i < 4) {
    mask_[i] &= ~value;
  } else if (const u64 i = index(kGroupMaskSet, 2); i < 2) {
    if (value & kGroupMask) group_masked_[i] = true;
  } else if (const u64 i = index(kGroupMaskClear, 2); i < 2) {
    if (value & kGroupMask) group_masked_[i] = false;
  } else if (const u64 i = index(kConfiguration, 2); i < 2) {
    configuration_[i] = value;
  }
  update();
}

}  // namespace soc
