#include "gpu/hardware/gpu.h"

#include "gpu/memory/init_data.h"
#include "kernel/crash.h"
#include "kernel/memory/vm.h"

RegisterWindow kpqGpu;

namespace {
using UnitSelect = WordRegister<0x19000>;
constexpr u32 kAllUnitsSelector = 0x100;
union UnitControl {
  static constexpr u32 offset = 0x19028;
  u64 word = 0;
  Field64<0, 7> awake;
};
}  // namespace

void GpuAwakeHold::set(u64 on) {
  write(kpqGpu, UnitSelect{kAllUnitsSelector});
  modify<UnitControl>(kpqGpu, [=](UnitControl& control) { control.awake = on; });
}

void flush_gpu(GpuFlush request) {
  using Answer = WordRegister<0x18038>;
  write(kpqGpu, WordRegister<0x18030>{request.word});
  poll([] { return read<Answer>(kpqGpu).word & 1; });
}

u64 read_gpu_cycles() {
  using LowCycleCount = WordRegister<0x10908>;
  using HighCycleCount = WordRegister<0x1090C>;
  for (;;) {
    const u32 high = read<HighCycleCount>(kpqGpu).word, low = read<LowCycleCount>(kpqGpu).word;
    if (read<HighCycleCount>(kpqGpu).word == high) return u64{high} << 32 | low;
  }
}

RegisterWindow gpu_register_window(GpuRegisterWindowIndex index) {
  const GpuRegisterWindow& window = kpqConfiguration.windows[index];
  return {window.address, window.size, window.address != 0};
}

namespace {
// A bit for each reserved entry in the host's list of windows. The firmware does not map the windows of these entries,
// and leaves the entries unchanged.
constexpr u32 kReservedRegisterWindowsMask = 1 << 1 | 1 << 4 | 1 << 9 | 1 << 11 | 1 << 17;

bool is_register_window_needed(u32 window) {
  return window == kGpuWindow || (window == kPowerControllerWindow && has_power_control());
}

u64 map(const GpuRegisterWindow& window, bool is_written) {
  u64 address = 0;
  if (window.physical)
    address = _ksq_vm_map_in_region(KSQ_VM_DEVICES, window.physical, window.size,
                                    is_written ? kDeviceMappingFlags : kReadOnlyDeviceMappingFlags);
  if (!address)
    KSQ_abort("Unable to map registers at PA_%llX size:%u", static_cast<unsigned long long>(window.physical),
              window.size);
  return address;
}
}  // namespace

void kpqMapWindows() {
  GpuConfiguration* const shared = host_record(kpqSharedTable->configuration);
  for (u32 i = 0; i < kGpuWindowCount; ++i) {
    GpuRegisterWindow& window = kpqConfiguration.windows[i];
    window.address = 0;
    if (kReservedRegisterWindowsMask >> i & 1 || !(window.physical || is_register_window_needed(i))) continue;
    window.address = map(window, window.is_written || i == kGpuWindow);
    if (shared) shared->windows[i].address = window.address;
  }
  kpqGpu = gpu_register_window(kGpuWindow);
}
