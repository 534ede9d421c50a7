// The first exchange with the host: the host learns the channels' addresses, and the firmware receives its settings.
#pragma once
#include "neural/framework/host/channels.h"
#include "neural/framework/platform/platform_gpio_manager.h"
#include "neural/protocol/boot.h"

struct HostSettings {
  u64 channel_table;  // address of the memory for the channel table
  u64 extra_heap, extra_heap_size;
  u32 platform;
  u32 argument_count;  // number of boot arguments that fitted into the memory for them
};

// Performs the complete handshake, until the host knows the channels.
std::unique_ptr<Channels> RealChannelCreateTarget(CObject* parent, int priority, u32 min_extra_heap, u32 flag,
                                                  std::span<u32> arguments, HostSettings* settings);
void wait_for_start_command(CPlatformGPIOManager& scratch);
void acknowledge_start_command(CPlatformGPIOManager& scratch);
