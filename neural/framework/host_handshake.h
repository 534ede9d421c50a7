// The first exchange with the host: it learns where the channels are, and we learn what it has for us.
#pragma once
#include <span>

#include "neural/framework/platform_gpio_manager.h"

struct HostSettings {
  u64 physical_base;  // of our addresses
  u64 values[2];
  u64 extra_heap, extra_heap_size;
  u32 platform;
  u32 argument_count;  // of those that there was room for
};

HostSettings announce_channels(CPlatformGPIOManager& scratch, u32 least_extra_heap, bool flag,
                               std::span<u32> arguments);
void wait_for_go(const CPlatformGPIOManager& scratch);
void acknowledge_go(CPlatformGPIOManager& scratch);
