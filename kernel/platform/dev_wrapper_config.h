// Controls the clocks of the coprocessor's wrapper: the hardware block that contains its mailbox and its interrupt
// controller.
#pragma once
#include "kernel/devices/device.h"

struct CoreWrapperSettings {
  u8 idle_delay = 4;
  u8 enabled = 1;
  u8 divider = 10;
  u8 automatic_gating = 1;
};

struct CoreWrapperConfiguration : KSQ_dev_handle {
  void apply();
  void save();
  void enable(bool on, bool second);  // switches one of the two clocks
  KSQ_status control(u32 selector, u64 argument, void* result);

  CoreWrapperSettings settings{};
};
enum KSQ_wrapper_selector : u32 {
  // The argument switches a clock on or off. `result` is not a pointer here: its bit 0 selects the second of the two
  // clocks.
  KSQ_WRAPPER_ENABLE = 20,
  KSQ_WRAPPER_IDLE_DELAY = 21,
  KSQ_WRAPPER_NOTHING = 22,
  KSQ_WRAPPER_DIVIDER = 23,
};

// The platform's start-up code sets the device's methods.
extern const KSQ_dev_method kWrapperConfigurationMethods[4];
extern CoreWrapperConfiguration KSQ_dev_cjq_config;
