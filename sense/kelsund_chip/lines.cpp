#include "sense/kelsund_chip/lines.h"

#include "kernel/time/timer.h"
#include "sense/platform/devices.h"

bool kls_line_is_held[kKelsundLineCount];

CommStatus kls_line_drive(KelsundLine line, bool level) {
  constexpr u32 kOutputHigh = KSQ_PIN_OUTPUT | 1 << 8;
  const auto [pin, kind] = kelsund_lines[line];
  const auto drive = [&, pin = pin] { return ok_if(always_on_pins.set_level(pin, level) == KSQ_ST_OK); };
  const auto configure = [&, pin = pin](u32 function) {
    return ok_if(always_on_pins.configure(pin, function, nullptr) == KSQ_ST_OK);
  };
  switch (kind) {
    case KelsundLineConfig::driven: return drive();
    case KelsundLineConfig::configured_and_driven:
      if (const CommStatus result = configure(KSQ_PIN_OUTPUT); !result) return result;
      return drive();
    case KelsundLineConfig::input_if_low: return configure(level ? kOutputHigh : u32{KSQ_PIN_INPUT});
    default: return CommStatus::failed;
  }
}

void kls_line_set(KelsundLine line, bool level) {
  if (!kls_line_is_held[line]) ignore(kls_line_drive(line, level));
}

bool kls_line_get(KelsundLine line) {
  const auto [pin, kind] = kelsund_lines[line];
  if (kind == KelsundLineConfig::input_if_low) return true;
  u8 level = 0;
  return kind != KelsundLineConfig::unused && always_on_pins.get_level(pin, &level) == KSQ_ST_OK && level;
}

CommStatus kls_gpio44_set(bool level) {
  constexpr u32 kResetPin = 44;
  return ok_if(always_on_pins.set_level(kResetPin, level) == KSQ_ST_OK);
}

void kls_pulse_reset() {
  constexpr s64 kPulse = 31;  // in microseconds
  ignore(kls_gpio44_set(false));
  _ksq_delay_ticks(kPulse);
  ignore(kls_gpio44_set(true));
}
