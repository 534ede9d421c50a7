#include "hub/audio/drivers/gpio.h"

#include "common/fields.h"
#include "hub/audio/failure.h"
#include "hub/framework/devices.h"

constinit Gpio audio_gpio;

namespace {
union Mode {
  u32 word = 0;
  Field32<0, 7> function;
  Field32<8, 9> level;
  Field32<10, 12> pull;
  Field32<13, 14> bit13;
  Field32<15, 18> drive;
  Field32<19, 20> bit14;
};

u32 to_kernel_pin_function(u32 function) {
  if (function >= 2 && function <= 10) return function - 1;
  return function == KSQ_PIN_OFF || function == KSQ_PIN_OUTPUT ? function : u32{KSQ_PIN_INPUT};
}
}  // namespace

u32 get_ksq_gpio_cfg_mask(u32 word) {
  constexpr u8 kPulls[8] = {0, 1, 3, 2}, kBits13[4] = {0, 2, 1, 3}, kBits14[4] = {0, 1, 2};
  const Mode mode{word};
  KSQ_pin_configuration pin;
  pin.mode = to_kernel_pin_function(mode.function);
  pin.level = mode.level == 2;
  pin.pull = kPulls[mode.pull];
  pin.bit13 = kBits13[mode.bit13];
  pin.drive = +mode.drive;
  pin.bit14 = kBits14[mode.bit14];
  return pin.word;
}

IoStatus Gpio::get(u32 pin, u32& value) const {
  u8 level = 0;
  const KSQ_status status = pins.get_level(pin, &level);
  value = level;
  return log_kernel_failure("KSQ_gpio_get_value(mKsqGpio, (KSQ_gpio_pin_t)inGpioNum, &inVal)", status,
                            IoStatus::device_error);
}
IoStatus Gpio::set(u32 pin, u32 value) const {
  return log_kernel_failure("KSQ_gpio_set_value(mKsqGpio, (KSQ_gpio_pin_t)inGpioNum, inVal)",
                            pins.set_level(pin, value), IoStatus::device_error);
}
IoStatus Gpio::setMode(u32 pin, u32 mode) const {
  return log_kernel_failure(
      "KSQ_gpio_config(mKsqGpio, (KSQ_gpio_pin_t)inGpioNum, _getKsqGpioCfgMask(inGpioCfgMask), NULL)",
      pins.configure(pin, get_ksq_gpio_cfg_mask(mode), nullptr), IoStatus::device_error);
}
