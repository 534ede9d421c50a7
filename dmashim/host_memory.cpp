#include "dmashim/host_memory.h"

#include <cstring>

#include "kernel/memory/cache.h"
#include "kernel/memory/vm.h"

namespace {
constexpr u64 kHostPage = 4096;
}

bool HostMemory::set_page(u32 page) {
  if (address_) return false;
  address_ = page * kHostPage;
  map_when_complete();
  return true;
}

bool HostMemory::set_count(u32 count) {
  if (count_ || count > most_units_) return false;
  count_ = count;
  map_when_complete();
  return true;
}

void HostMemory::map_when_complete() {
  if (mapped_ || !address_ || !count_) return;
  mapped_ = reinterpret_cast<u8*>(KSQ_vm_map_memory(address_, u64{count_} * unit_));
  if (mapped_ && mapping_ == Mapping::cleaned) KSQ_cache_clean_invalidate(mapped_, bytes().size());
}

bool HostMemory::read(void* record, u64 size) const {
  if (bytes().size() < size) return false;
  KSQ_cache_clean_invalidate(mapped_, size);
  std::memcpy(record, mapped_, size);
  return true;
}
