// The shims: hardware between groups of peripherals and memory. Each has a register window, FIFO memory, up to 32
// channels and three interrupts. Shims 3 and 4 belong to the always-on domain.
#pragma once
#include "dmashim/host_memory.h"
#include "dmashim/protocol.h"
#include "kernel/devices/window.h"

struct ShimChannel;

struct Shim {
  RegisterWindow window;
  u32 service_line = 0, timeout_line = 0, unavailable_line = 0;
  u32 fifo_memory = 0;    // bytes, for each direction
  u32 fifo_used[2] = {};  // by direction; channels get theirs one after the other
  u32 base = 0, end = 0;  // channel numbers: of its local channel 0, one past the highest in use
  u64 channels = 0;       // a bit for each of them
  bool open = false;      // an always-on shim is left alone until its first channel is configured
};
extern Shim shims[kShims];
extern RegisterWindow fabric;

constexpr u32 kChannels = 64;
// Channels by direction and number, and a bit for each whose interrupt is on (changed only with interrupts masked).
extern ShimChannel* shim_channels[2][kChannels];
extern u64 enabled_channels[2];

bool shim_is_active(u32 shim);
void shim_irq_setup(u32 shim);
void shim_irq_setup_internal();
void shim_open_external_range(u32 range);  // 1: shim 4, 2: shim 3
void shim_channel_mask(const ShimChannel* channel);
void shim_channel_unmask(const ShimChannel* channel);

// Actions of the control endpoint's parameters.
void shim_setup_apply(const HostMemory& record);
void mmio_map_apply(const HostMemory& record);
void device_setup_apply(const HostMemory& record);

// Register settings that the host hands over for two devices, applied again after each sleep.
extern HostMemory wrapper_tunables, fabric_tunables;
void tunables_apply(const RegisterWindow& device, const HostMemory& record);
void apply_saved_tunables();

// For the crash dump.
extern HostMemory power_registers;
extern RegisterWindow power_manager;
void shim_dump_axi_errors();
void dump_power_registers();
void shim_dump_states();
