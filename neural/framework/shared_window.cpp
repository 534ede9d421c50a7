#include "neural/framework/shared_window.h"

#include "kernel/assert.h"
#include "kernel/memory/mmu.h"
#include "neural/framework/memory_layout.h"

namespace {
u64 pages_of(u64 address, u64 size) { return KSQ_mmu_pages_for_size(address % kPageSize + size); }
}  // namespace

void* wire_shared(u64 address, u64 size) {
  const u64 offset = address - sys_shared_base;
  if (offset > sys_shared_size || size > sys_shared_size - offset)
    KSQ_abort("not the host's memory: %llx", static_cast<unsigned long long>(address));
  KSQ_require(
      KSQ_mmu_map(physical_page(address), virtual_page(address), pages_of(address, size), kMapUncached));
  return reinterpret_cast<void*>(address);
}

void unwire_shared(u64 address, u64 size) {
  KSQ_require(KSQ_mmu_unmap(virtual_page(address), pages_of(address, size)));
}
