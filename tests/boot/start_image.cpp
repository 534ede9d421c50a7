#include "kernel/devices/registers.h"
#include "kernel/memory/vm.h"
#include "soc/memory_map.h"

int main() {
  const u64 probe = _ksq_vm_map_device_memory(soc::map::kProbe, soc::map::kProbeSize);
  write_register32(probe, 1);
  for (;;) asm volatile("wfi");
}
