#include "gpu/requests/control.h"

#include <bit>
#include <iterator>

#include "gpu/memory/settings.h"
#include "gpu/requests/host_work.h"

namespace {
// Indexed by the command's kind. Commands without a function are skipped.
constexpr void (*kCommands[])(const GpuDeviceControlCommand&) = {
    nullptr,
    nullptr,
    nullptr,
    load_context,
    set_sample_ring,
    set_sample_mode,
    start_sampling,
    stop_sampling,
    take_register_list,
    set_counter_buffers,
    take_selectors,
    start_counters,
    stop_counters,
    answer_partial_render,
    acknowledge,
    set_idle_power_down,
    clean_power_tables,
    ping_power,
    request_power,
    nullptr,
    set_up_gpu,
    nullptr,
    nullptr,
    free_time_slice,
    nullptr,
    change_settings,
    nullptr,  // commands 26 and 27 only set values that the firmware never uses
    nullptr,
    nullptr,
    nullptr,
    serve_latencies,
};

void serve(const GpuDeviceControlCommand& command) {
  u32 kind;
  __builtin_memcpy(&kind, command.bytes, sizeof kind);
  if (kind < std::size(kCommands) && kCommands[kind]) kCommands[kind](command);
}
}  // namespace

void change_settings(const GpuDeviceControlCommand&) {
  kpqSettingsChanged = true;
  kpqSettingsReload();
}

void serve_device_control(HostWork& ring) {
  for (; !ring.is_empty(); ring.drop()) serve(std::bit_cast<GpuDeviceControlCommand>(ring.next()));
}
