#include <algorithm>

#include "kernel/assert.h"
#include "kernel/memory/mmu.h"
#include "kernel/memory/vm.h"

KSQ_status KSQ_vm_virt_to_phys(const void* address, u64* physical) {
  *physical = KSQ_vm_virt_to_phys(address);
  return *physical == kNotMapped ? KSQ_ST_NOT_FOUND : KSQ_ST_OK;
}

u64 KSQ_vm_virt_to_phys(const void* address) {
  const u64 page = KSQ_mmu_virt_to_phys(virtual_page(address));
  return page == kNotMapped ? kNotMapped : page + reinterpret_cast<u64>(address) % kPageSize;
}

bool _ksq_vm_is_readable(u64 address) {
  constexpr u32 kTypeAndRead = 0xFF01;
  const u32 attributes = _ksq_mmu_get_attributes(virtual_page(address));
  return (attributes & kTypeAndRead) == (KSQ_MAP_NORMAL | KSQ_MAP_READ);
}

bool _ksq_vm_is_executable(u64 address) {
  constexpr u32 kExecutableBit = 4, kExecutableAtEl0Bit = 32;
  return _ksq_mmu_get_attributes(virtual_page(address)) & (kExecutableBit | kExecutableAtEl0Bit);
}

namespace {
// The address range around a stack. The pages on both sides of the stack are unmapped, so that an overflow causes a
// fault.
struct GuardedStackRange {
  explicit constexpr GuardedStackRange(u64 stack_size)
      : size(std::max<u64>(128 << 10, stack_size + 2 * kPageSize)),
        offset((size - stack_size) / 2 / kPageSize * kPageSize) {}
  u64 size, offset;
};
}  // namespace

u64 _ksq_stack_guard_remap(u64 stack_base, u64 size) {
  if (stack_base % kPageSize || size % kPageSize) return stack_base;
  const GuardedStackRange window(size);
  const u64 start = KSQ_vm_allocate_virtual_space(KSQ_VM_GENERAL, window.size);
  if (!start) return stack_base;
  const VirtualPage from = virtual_page(stack_base);
  const VirtualPage to = virtual_page(start + window.offset);
  for (u64 i = 0; i < size / kPageSize; ++i)
    if (KSQ_mmu_map(physical_page(KSQ_mmu_virt_to_phys(from + i)), to + i, 1, kDataMappingFlags) !=
        KSQ_ST_OK) {
      _ksq_vm_unmap_memory(start, window.size);
      return stack_base;
    }
  return address_of(to);
}

void _ksq_stack_guard_release(u64 stack_base, u64 size) {
  const GuardedStackRange window(size);
  _ksq_vm_unmap_memory(stack_base - window.offset, window.size);
}
