#include "kernel/drivers/peripherals/dev_pins.h"

#include <bit>

#include "kernel/core/interrupts.h"
#include "kernel/devices/interrupt_lines.h"
#include "kernel/devices/method_run.h"

KSQ_METHODS kPinMethods[7] = {method<&PinController::control>,
                              _ksq_dev_bad_method,
                              _ksq_dev_bad_method,
                              method<&PinController::configure>,
                              method<&PinController::set_level>,
                              method<&PinController::get_level>,
                              method<&PinController::set_interrupt_masked>};

namespace {
constexpr u32 kPinCount = 0x800 / 4, kPinsPerBank = 32, kInterruptMaskedMode = 7;
constexpr u32 kDefaultSettleTime = 1000;  // in microseconds

union Pin {
  static constexpr u64 offset = 0;
  u32 word = 0;
  Bit32<0> level;
  Field32<0, 9> function;  // a value of kPinModeFunctions; contains all fields up to `selected`
  Field32<1, 3> mode;
  Field32<7, 8> pull;
  Bit32<9> selected;
  Field32<10, 11> drive;
  Bit32<13> bit13;
  Bit32<14> bit14;
  Field32<16, 18> group;
};
constexpr u64 at(u32 pin) { return 4 * u64{pin}; }

union Pending {  // writing 1 clears a bit
  static constexpr u64 offset = 0x800;
  u32 word = 0;
};
constexpr u64 at(u32 group, u32 bank) { return 64 * u64{group} + 4 * u64{bank}; }

union Start {
  static constexpr u64 offset = 0xC48;
  u32 word = 1;
};

constexpr u32 kUnsupportedMode = 10, kPinModeCount = 13;
constexpr u32 kPinModeFunctions[kPinModeCount] = {0x200, 0x2,   0x204, 0x206, 0x208, 0x20A, 0x20C,
                                                  0x22E, 0x24E, 0x26E, 0,     0xE,   0x202};
constexpr bool is_interrupt_mode(u32 mode) { return mode >= KSQ_PIN_IS_HIGH && mode <= KSQ_PIN_CHANGES; }

u32 pull_of(Pin current, KSQ_pin_configuration requested) {
  constexpr u32 kNone = 0, kDown = 1, kUp = 3;
  switch (requested.pull) {
    case KSQ_PIN_PULL_UP:
    case KSQ_PIN_PULL_UP_2: return kUp;
    case KSQ_PIN_PULL_DOWN: return kDown;
    case KSQ_PIN_PULL_UNCHANGED: return current.pull;
    default: return kNone;
  }
}

Pin configured_pin(Pin current, KSQ_pin_configuration requested, u32 group) {
  Pin after = current;
  after.function = requested.mode < kPinModeCount ? kPinModeFunctions[requested.mode] : 0;
  after.level = +requested.level;
  after.pull = pull_of(current, requested);
  if (requested.bit13) after.bit13 = requested.bit13 == 2;
  if (requested.drive >= 1 && requested.drive <= 4) after.drive = requested.drive - 1;
  if (requested.bit14) after.bit14 = requested.bit14 >> 1;
  after.group = group;
  return after;
}
}  // namespace

KSQ_status PinController::start() {
  constexpr u32 kAllGroups = (1 << kGroupCount) - 1;
  if (const KSQ_status status = KSQ_dev_map_registers(this)) return status;
  if ((reserved_groups & kAllGroups) == kAllGroups) return KSQ_ST_INVALID;
  for (Group& group : groups_) group = {this, 0};
  for (Interrupt& interrupt : interrupts_) {
    KSQ_timer_cancel(&interrupt.settled);
    interrupt = {};
    interrupt.controller = this;
  }
  write(*this, Start());
  return KSQ_ST_OK;
}

KSQ_status PinController::control(u32 selector, u64 argument, void* result) {
  switch (selector) {
    case KSQ_DEV_INIT:
    case KSQ_DEV_RESET: return start();
    case KSQ_DEV_STOP:
    case KSQ_DEV_IDLE:
    case KSQ_DEV_WAKE: return KSQ_ST_OK;
    default: return _ksq_dev_common_control(kPinMethods, selector, argument, result);
  }
}

KSQ_status PinController::configure(u32 pin, u32 word, const KSQ_pin_interrupt* descriptor) {
  const KSQ_pin_configuration wanted{word};
  if (pin >= kPinCount) return KSQ_ST_INVALID;
  if (wanted.mode == kUnsupportedMode) return KSQ_ST_BAD_STATE;
  const u32 bank = pin / kPinsPerBank;
  if (is_interrupt_mode(wanted.mode)) {
    if (!descriptor || !descriptor->handler) return KSQ_ST_INVALID;
    if (!allocate_interrupt(pin, static_cast<u8>(+wanted.mode), *descriptor)) return KSQ_ST_NO_MEMORY;
    add_bank_to_group(bank);
  }
  const InterruptGuard off;
  const Pin before = read<Pin>(*this, at(pin));
  if (!is_interrupt_mode(wanted.mode)) release(pin, before.group);
  const Pin after = configured_pin(before, wanted, choose_group(bank));
  // If the bit `selected` changes, it is set before the other settings are written, or cleared after them.
  Pin between = after.selected ? before : after;
  between.selected = 1;
  if (before.selected != after.selected) write(*this, between, at(pin));
  write(*this, after, at(pin));
  return KSQ_ST_OK;
}

KSQ_status PinController::set_level(u32 pin, u32 level) {
  if (pin >= kPinCount) return KSQ_ST_INVALID;
  const InterruptGuard off;
  modify<Pin>(
      *this, [level](Pin& word) { word.level = level; }, at(pin));
  return KSQ_ST_OK;
}

KSQ_status PinController::get_level(u32 pin, u8* level) {
  if (pin >= kPinCount) return KSQ_ST_INVALID;
  *level = static_cast<u8>(read<Pin>(*this, at(pin)).level);
  return KSQ_ST_OK;
}

KSQ_status PinController::set_interrupt_masked(u32 pin, u32 is_masked) {
  const InterruptGuard off;
  Interrupt* const interrupt = find(pin);
  if (!interrupt) return KSQ_ST_INVALID;
  interrupt->is_masked = is_masked;
  KSQ_timer_cancel(&interrupt->settled);
  set_mode(pin, is_masked ? kInterruptMaskedMode : interrupt->pin_mode);
  return KSQ_ST_OK;
}

void PinController::set_mode(u32 pin, u32 mode) {
  modify<Pin>(
      *this, [mode](Pin& word) { word.mode = mode; }, at(pin));
}

PinController::Interrupt* PinController::find(u32 pin) {
  for (Interrupt& interrupt : interrupts_)
    if (interrupt.in_use && interrupt.pin == pin) return &interrupt;
  return nullptr;
}

PinController::Interrupt* PinController::allocate_interrupt(u32 pin, u8 pin_mode,
                                                            const KSQ_pin_interrupt& descriptor) {
  const InterruptGuard off;
  Interrupt* taken = find(pin);
  for (Interrupt& interrupt : interrupts_)
    if (!taken && !interrupt.in_use) taken = &interrupt;
  if (!taken) return nullptr;
  KSQ_timer_cancel(&taken->settled);
  static_cast<KSQ_pin_interrupt&>(*taken) = descriptor;
  taken->in_use = true;
  taken->is_masked = false;
  taken->pin = pin;
  taken->pin_mode = pin_mode;
  return taken;
}

void PinController::release(u32 pin, u32 group) {
  if (group < kGroupCount) write(*this, Pending{1u << pin % kPinsPerBank}, at(group, pin / kPinsPerBank));
  Interrupt* const interrupt = find(pin);
  if (!interrupt) return;
  KSQ_timer_cancel(&interrupt->settled);
  interrupt->in_use = false;
}

// Returns the interrupt group that already serves the bank, otherwise the group with the fewest banks.
u32 PinController::choose_group(u32 bank) const {
  u32 chosen = kNoGroup;
  for (u32 group = 0; group < kGroupCount; ++group) {
    if (groups_[group].banks >> bank & 1) return group;
    if (reserved_groups >> group & 1) continue;
    if (chosen == kNoGroup || std::popcount(groups_[group].banks) < std::popcount(groups_[chosen].banks))
      chosen = group;
  }
  return chosen;
}

// Adds the bank to an interrupt group. Interrupts are masked while the group is chosen, since threads must not do this
// at the same time, but not while its line is attached, since this may allocate memory. An interrupt from a pin stays
// pending until the line is enabled.
void PinController::add_bank_to_group(u32 bank) {
  u32 number;
  bool is_first;
  {
    const InterruptGuard off;
    number = choose_group(bank);
    is_first = !groups_[number].banks;
    groups_[number].banks |= 1u << bank;
  }
  if (is_first) enable_group_interrupt(number);
}

void PinController::enable_group_interrupt(u32 number) {
  const auto handler = [](void* argument) {
    const Group* const self = static_cast<const Group*>(argument);
    self->controller->handle_group_interrupt(static_cast<u32>(self - self->controller->groups_));
  };
  KSQ_interrupt_attach(first_line + number, handler, &groups_[number]);
  ignore(KSQ_interrupt_enable(first_line + number));
}

// After a restart of the image, pins that only its previous run has used can still interrupt, also in banks that do not
// belong to the group in this run. Without an acknowledgement, the interrupt would never end.
void PinController::handle_group_interrupt(u32 group) {
  constexpr u32 kAllBanks = (1 << kPinCount / kPinsPerBank) - 1;
  const u32 own_banks = groups_[group].banks;
  if (!handle_pending_pins(group, own_banks)) handle_pending_pins(group, kAllBanks & ~own_banks);
}

// Returns whether a pin of these banks was pending.
bool PinController::handle_pending_pins(u32 group, u32 banks) {
  bool was_pending = false;
  for (; banks; banks &= banks - 1) {
    const u32 bank = static_cast<u32>(std::countr_zero(banks));
    for (u32 pins = read<Pending>(*this, at(group, bank)).word; pins; pins &= pins - 1) {
      const u32 number = static_cast<u32>(std::countr_zero(pins));
      Interrupt* const interrupt = find(kPinsPerBank * bank + number);
      if (interrupt) start_debounce(*interrupt);
      write(*this, Pending{1u << number}, at(group, bank));
      if (interrupt && !interrupt->is_masked) interrupt->handler(interrupt->context);
      was_pending = true;
    }
  }
  return was_pending;
}

// After an interrupt, ignores the pin for its settling time if it bounces, or if a level triggers it: the same level
// would otherwise trigger it again immediately.
void PinController::start_debounce(Interrupt& interrupt) {
  const bool is_by_level = interrupt.pin_mode == KSQ_PIN_IS_HIGH || interrupt.pin_mode == KSQ_PIN_IS_LOW;
  if (interrupt.is_masked || (interrupt.mode != KSQ_PIN_BOUNCES && !is_by_level)) return;
  set_mode(interrupt.pin, kInterruptMaskedMode);
  interrupt.settled.argument = &interrupt;
  interrupt.settled.callback = [](void* argument) {
    const Interrupt& settled = *static_cast<const Interrupt*>(argument);
    settled.controller->set_mode(settled.pin, settled.pin_mode);
  };
  KSQ_timer_call_after(&interrupt.settled,
                       interrupt.settle_time ? interrupt.settle_time : kDefaultSettleTime);
}
