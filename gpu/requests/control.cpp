#include "gpu/requests/control.h"

#include <bit>

#include "gpu/memory/settings.h"
#include "gpu/requests/host_work.h"

namespace {
constexpr struct {
  GpuDeviceControl kind;
  void (*run)(const GpuDeviceControlCommand&);
} kCommands[] = {
    {GpuDeviceControl::kLoadTranslationContext, load_translation_context},
    {GpuDeviceControl::kSetSampleRing, set_sample_ring},
    {GpuDeviceControl::kSetCounterSampleMode, set_sample_mode},
    {GpuDeviceControl::kStartCounterSampling, start_counter_sampling},
    {GpuDeviceControl::kStopCounterSampling, stop_counter_sampling},
    {GpuDeviceControl::kSetRegisterList, set_register_list},
    {GpuDeviceControl::kSetCounterBuffers, set_counter_buffers},
    {GpuDeviceControl::kSetCounterSelectors, set_counter_selectors},
    {GpuDeviceControl::kStartCounters, start_counters},
    {GpuDeviceControl::kStopCounters, stop_counters},
    {GpuDeviceControl::kAnswerPartialRender, answer_partial_render},
    {GpuDeviceControl::kAcknowledge, handle_acknowledgement},
    {GpuDeviceControl::kSetIdlePowerDown, set_idle_power_down},
    {GpuDeviceControl::kWriteBackPowerTables, write_back_power_tables},
    {GpuDeviceControl::kWakePowerThread, wake_power_thread},
    {GpuDeviceControl::kRequestPower, request_power},
    {GpuDeviceControl::kInitializeGpu, set_up_gpu},
    {GpuDeviceControl::kReleaseTimeSlice, release_time_slice},
    {GpuDeviceControl::kSettingsChanged, reload_settings},
    {GpuDeviceControl::kMeasureStopLatency, measure_stop_latency},
};

// Skips unknown commands. Hosts also send the kinds 26 and 27, which only set values that the firmware never uses.
void serve_command(const GpuDeviceControlCommand& command) {
  u32 kind;
  __builtin_memcpy(&kind, command.bytes, sizeof kind);
  for (const auto& [known, run] : kCommands)
    if (static_cast<u32>(known) == kind && run) {
      run(command);
      return;
    }
}
}  // namespace

void reload_settings(const GpuDeviceControlCommand&) {
  kpqSettingsChanged = true;
  kpqSettingsReload();
}

void execute_device_control_commands(HostWorkRing& ring) {
  for (; !ring.is_empty(); ring.pop()) serve_command(std::bit_cast<GpuDeviceControlCommand>(ring.next()));
}
