// Shims connect groups of peripherals with memory. Each has a register window, FIFO memory, up to 32 channels and three
// interrupt lines. Shims 3 and 4 belong to the always-on domain.
#pragma once
#include "dmashim/host_memory.h"
#include "dmashim/protocol.h"
#include "kernel/devices/window.h"

struct ShimChannel;

struct Shim {
  RegisterWindow window;
  u32 service_line = 0, timeout_line = 0, unavailable_line = 0;
  u32 fifo_memory = 0;    // in bytes, for each direction
  u32 fifo_used[2] = {};  // by direction; FIFO memory is allocated to channels in order
  // Number of the shim's first channel, and one more than that of its last used channel.
  u32 base = 0, end = 0;
  u64 channels = 0;   // bit n: channel n belongs to this shim
  bool open = false;  // always-on shims stay untouched until their first channel is configured
};
extern Shim shims[kShimCount];
extern RegisterWindow fabric;

constexpr u32 kChannelCount = 64;
// Channels by direction and number, and the channels with enabled interrupts as bits (changed only with interrupts
// masked).
extern ShimChannel* shim_channels[2][kChannelCount];
extern u64 enabled_channels[2];

bool shim_is_active(u32 shim);
void shim_irq_setup(u32 shim);
void shim_irq_setup_internal();
void shim_open_external_range(u32 range);  // sets up an always-on shim; range 1: shim 4, range 2: shim 3
void shim_channel_mask(const ShimChannel* channel);
void shim_channel_unmask(const ShimChannel* channel);

// Called when the control endpoint has received the corresponding parameters.
void shim_setup_apply(const HostMemory& record);
void mmio_map_apply(const HostMemory& record);
void device_setup_apply(const HostMemory& record);

// Register settings from the host for the core's wrapper and for the fabric. They are applied again after each sleep.
extern HostMemory wrapper_tunables, fabric_tunables;
void tunables_apply(const RegisterWindow& device, const HostMemory& record);
void apply_saved_tunables();

// For the crash dump: the host's list of power registers, their window, and functions that write registers to the dump.
extern HostMemory power_registers;
extern RegisterWindow power_manager;
void shim_dump_axi_errors();
void dump_power_registers();
void shim_dump_states();
