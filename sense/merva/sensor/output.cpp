#include "sense/merva/sensor/output.h"

#include "sense/merva/sensor/frames.h"
#include "sense/merva/sensor/registers.h"

MervaOutputPin merva_output_pin;

void merva_set_output_pin(const MervaOutputPin& output) {
  constexpr struct BitChange {
    u16 unchanged, set;
  } kOff{0xF7D4, 0x0801}, kLow{0xF5DF, 0}, kHigh{0xFFFC, 0x2A};
  merva_output_pin = output;
  BitChange change = kOff;
  if (output.is_driven) change = output.level ? kHigh : kLow;
  merva_output_word = static_cast<u16>((merva_output_word & change.unchanged) | change.set);
  merva_chip_write_reg(kMervaOutputRegister, merva_output_word);
  if (!merva_is_streaming()) merva_chip_write_reg(kMervaRateRegister, merva_idle_rate_value(false));
}

// The chip idles when one of two special values is written to its rate register. While it drives its output pin high,
// only the value for deep idle is used.
u16 merva_idle_rate_value(bool is_deep) {
  constexpr u16 kDeepIdle = 0xFFFE;
  return is_deep || (merva_output_pin.is_driven && merva_output_pin.level) ? kDeepIdle : kMervaStoppedRate;
}
