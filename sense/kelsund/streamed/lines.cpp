#include "sense/kelsund/streamed/lines.h"

#include "kernel/time/timer.h"
#include "sense/platform/devices.h"

bool kls_line_is_held[kKelsundLines];

u32 kls_line_drive(KelsundLine line, bool level) {
  constexpr u32 kOwnFunction = 268;
  const auto [pin, kind] = kelsund_lines[line];
  const auto drive = [&, pin = pin] { return always_on_pins.set_level(pin, level) != KSQ_ST_OK; };
  switch (kind) {
    case KelsundLineUse::driven: return drive();
    case KelsundLineUse::configured_and_driven:
      return always_on_pins.configure(pin, KSQ_PIN_OUTPUT, nullptr) != KSQ_ST_OK || drive();
    case KelsundLineUse::own_function:
      return always_on_pins.configure(pin, level ? kOwnFunction : 0, nullptr) != KSQ_ST_OK;
    default: return 1;
  }
}

void kls_line_set(KelsundLine line, bool level) {
  if (!kls_line_is_held[line]) kls_line_drive(line, level);
}

bool kls_line_get(KelsundLine line) {
  const auto [pin, kind] = kelsund_lines[line];
  if (kind == KelsundLineUse::own_function) return true;
  u8 level = 0;
  return kind != KelsundLineUse::unused && always_on_pins.get_level(pin, &level) == KSQ_ST_OK && level;
}

bool kls_gpio44_set(u32 level) {
  constexpr u32 kResetPin = 44;
  return always_on_pins.set_level(kResetPin, level) != KSQ_ST_OK;
}

void kls_pulse_reset() {
  constexpr u64 kTicks = 31;
  kls_gpio44_set(0);
  _ksq_delay_ticks(kTicks);
  kls_gpio44_set(1);
}
