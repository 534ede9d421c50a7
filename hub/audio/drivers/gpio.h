// GPIO pins, as the audio drivers use them.
#pragma once
#include "hub/audio/drivers/component.h"

// Converts a pin mode of the audio drivers to the kernel's pin mode (dev_pins.h).
u32 get_ksq_gpio_cfg_mask(u32 mode);

class Gpio final : public Component {
 public:
  constexpr Gpio() : Component('gpio', 'gpio') {}

  IoStatus get(u32 pin, u32& value) const;
  IoStatus set(u32 pin, u32 value) const;
  IoStatus setMode(u32 pin, u32 mode) const;
};
extern Gpio audio_gpio;
