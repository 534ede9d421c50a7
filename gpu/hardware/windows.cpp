#include "gpu/hardware/gpu.h"
#include "gpu/startup/init_data.h"
#include "kernel/memory/vm.h"

RegisterWindow kpqGpu;

void kpqMapWindows() {
  for (GpuWindow& window : kpqSharedTable->configuration->windows) {
    if (!window.physical) continue;
    const bool is_written =
        window.is_written || &window == &kpqSharedTable->configuration->windows[kGpuWindow];
    window.address = _ksq_vm_map_in_region(KSQ_VM_DEVICES, window.physical, window.size,
                                           is_written ? kMapDevice : kMapDeviceReadOnly);
  }
  const GpuWindow& gpu = kpqSharedTable->configuration->windows[kGpuWindow];
  kpqGpu = {gpu.address, gpu.size, true};
}
