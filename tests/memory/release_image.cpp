// image: KERNEL release HEAP 16384
// The release configuration's heap has a second pool. Both pools can be mapped at random addresses in the region
// KSQ_VM_HEAP.
#include "kernel/memory/heap_pools.h"
#include "kernel/memory/malloc.h"
#include "tests/memory/checks.h"

alignas(64) char boot_pool[65536];
LocalBootConfiguration _ksq_local_boot_config{.heap_base = reinterpret_cast<u64>(boot_pool),
                                              .heap_size = 65536};

constexpr KSQ_vm_range kRegions[] = {{KSQ_VM_DEVICES, 0x100'0000, 0x120'0000},
                                     {KSQ_VM_HEAP, kHeapRegion, kHeapRegion + 0x100'0000}};
std::span<const KSQ_vm_range> _ksq_vm_configuration = kRegions;

int main() {
  for (const u64 size : {1000, 60000}) {
    auto* const block = static_cast<u8*>(malloc(size));
    report(kAddress, reinterpret_cast<u64>(block));
    block[size - 1] = 1;
  }
  check(KSQ_heap_size() == 16384 + 65536);
  report(kDone);
  for (;;) asm volatile("wfi");
}
