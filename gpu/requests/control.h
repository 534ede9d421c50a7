// The host's commands for the firmware itself. Each command has a function below. The function is defined in the folder
// that the command belongs to; commands without a definition are unknown.
#pragma once
#include "gpu/protocol/device_control.h"

// Handles the commands in the ring. Called on the background thread. The caller must not hold kpqWorkStateLock.
void execute_device_control_commands(class HostWorkRing& ring);

// A copy of the host's command.
struct GpuDeviceControlCommand {
  u8 bytes[48];

  template <typename Command>
  const Command& as() const {
    static_assert(sizeof(Command) == sizeof bytes && alignof(Command) == 1);
    return reinterpret_cast<const Command&>(bytes);
  }
};

#define CONTROL_HANDLER [[gnu::weak]] void
CONTROL_HANDLER load_translation_context(const GpuDeviceControlCommand& command);
CONTROL_HANDLER set_sample_ring(const GpuDeviceControlCommand& command);
CONTROL_HANDLER set_sample_mode(const GpuDeviceControlCommand& command);
CONTROL_HANDLER start_counter_sampling(const GpuDeviceControlCommand& command);
CONTROL_HANDLER stop_counter_sampling(const GpuDeviceControlCommand& command);
CONTROL_HANDLER set_register_list(const GpuDeviceControlCommand& command);
CONTROL_HANDLER set_counter_buffers(const GpuDeviceControlCommand& command);
CONTROL_HANDLER set_counter_selectors(const GpuDeviceControlCommand& command);
CONTROL_HANDLER start_counters(const GpuDeviceControlCommand& command);
CONTROL_HANDLER stop_counters(const GpuDeviceControlCommand& command);
CONTROL_HANDLER answer_partial_render(const GpuDeviceControlCommand& command);
CONTROL_HANDLER handle_acknowledgement(const GpuDeviceControlCommand& command);
CONTROL_HANDLER set_idle_power_down(const GpuDeviceControlCommand& command);
CONTROL_HANDLER write_back_power_tables(const GpuDeviceControlCommand& command);
CONTROL_HANDLER wake_power_thread(const GpuDeviceControlCommand& command);
CONTROL_HANDLER request_power(const GpuDeviceControlCommand& command);
CONTROL_HANDLER set_up_gpu(const GpuDeviceControlCommand& command);
CONTROL_HANDLER release_time_slice(const GpuDeviceControlCommand& command);
CONTROL_HANDLER reload_settings(const GpuDeviceControlCommand& command);
CONTROL_HANDLER measure_stop_latency(const GpuDeviceControlCommand& command);
#undef CONTROL_HANDLER
