// The shims: hardware between groups of peripherals and memory. Each has a register window, FIFO memory, up to 32
// channels and three interrupts.
#pragma once
#include "dmashim/host_memory.h"
#include "dmashim/protocol.h"
#include "kernel/devices/window.h"

class ShimChannel;

struct Shim {
  RegisterWindow window;
  u32 service_line = 0, timeout_line = 0, unavailable_line = 0;
  u32 fifo_memory = 0;  // bytes, for each direction
  // Channel numbers: of its local channel 0, the lowest in use, one past the highest in use.
  u32 base = 0, first = 0, end = 0;
  bool open = false;  // shims 3 and 4 are used only after their first channel was configured
};
extern Shim shims[kShims];
extern RegisterWindow fabric;

constexpr u32 kChannels = 64;
enum Direction : u32 { kDeviceToMemory = 0, kMemoryToDevice = 1 };

// Channels by direction and number, and those whose interrupt is on (changed only with interrupts masked).
extern ShimChannel* shim_channels[2][kChannels];
extern u64 enabled_channels[2];

constexpr bool is_external(u32 shim) { return shim >= 3; }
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
void apply_wrapper_tunables();
void apply_fabric_tunables();
void apply_saved_tunables();

// For the crash dump.
extern HostMemory power_registers;
extern RegisterWindow power_manager;
void shim_dump_axi_errors();
void dump_power_registers();
void shim_dump_states();
