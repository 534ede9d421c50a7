// Sets a pin and returns the time of the change, so that another chip that detects the change can synchronize its clock
// with the hub's clock.
#pragma once
#include "hub/framework/devices.h"
#include "hub/framework/time.h"
#include "kernel/core/interrupts.h"
#include "kernel/devices/registers.h"

inline KSQ_status HMX_gpio_pin_write_timed(u32 pin, u32 level, u64* time) {
  const InterruptGuard off;
  finish_register_accesses();  // earlier writes must not delay the change
  const KSQ_status status = pins.set_level(pin, level);
  finish_register_accesses();  // the time is that of the change, not of the request
  *time = HMX_get_time();
  return status;
}
