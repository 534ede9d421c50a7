// The host's commands for the firmware itself. Each command has a function below. The function is defined in the folder
// that the command belongs to; commands without a definition are unknown.
#pragma once
#include "gpu/protocol/device_control.h"

// Handles the commands in the ring. Called on the background thread. The caller must not hold kpqWorkStateLock.
void serve_device_control(class HostWork& ring);

// A copy of the host's command.
struct GpuDeviceControlCommand {
  u8 bytes[48];

  template <typename Command>
  const Command& as() const {
    static_assert(sizeof(Command) == sizeof bytes && alignof(Command) == 1);
    return reinterpret_cast<const Command&>(bytes);
  }
};

#define CONTROL [[gnu::weak]] void
CONTROL load_context(const GpuDeviceControlCommand& command);
CONTROL set_sample_ring(const GpuDeviceControlCommand& command);
CONTROL set_sample_mode(const GpuDeviceControlCommand& command);
CONTROL start_sampling(const GpuDeviceControlCommand& command);
CONTROL stop_sampling(const GpuDeviceControlCommand& command);
CONTROL set_register_list(const GpuDeviceControlCommand& command);
CONTROL set_counter_buffers(const GpuDeviceControlCommand& command);
CONTROL set_selectors(const GpuDeviceControlCommand& command);
CONTROL start_counters(const GpuDeviceControlCommand& command);
CONTROL stop_counters(const GpuDeviceControlCommand& command);
CONTROL answer_partial_render(const GpuDeviceControlCommand& command);
CONTROL acknowledge(const GpuDeviceControlCommand& command);
CONTROL set_idle_power_down(const GpuDeviceControlCommand& command);
CONTROL clean_power_tables(const GpuDeviceControlCommand& command);
CONTROL ping_power(const GpuDeviceControlCommand& command);
CONTROL request_power(const GpuDeviceControlCommand& command);
CONTROL set_up_gpu(const GpuDeviceControlCommand& command);
CONTROL free_time_slice(const GpuDeviceControlCommand& command);
CONTROL change_settings(const GpuDeviceControlCommand& command);
CONTROL serve_latencies(const GpuDeviceControlCommand& command);
#undef CONTROL
