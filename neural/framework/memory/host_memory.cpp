#include "neural/framework/memory/host_memory.h"

#include <algorithm>
#include <memory>
#include <span>

#include "kernel/assert.h"
#include "kernel/memory/mmu.h"
#include "kernel/threads/lock.h"
#include "neural/framework/memory/memory_layout.h"

namespace {
constexpr u64 kLargestWindow = u64{1} << 30;
constexpr u16 kOurs = 0xFFFF, kMostUsers = kOurs - 1;

_ksq_lock wiring;  // for all that follows
constinit CMMULogger mmu_log;
u16 page_users[kLargestWindow / kPageSize];

struct Pages {
  VirtualPage first;
  u64 count;
  std::span<u16> users;  // none: not all of it is the host's

  Pages(u64 address, u64 size)
      : first(virtual_page(address)), count(KSQ_mmu_pages_for_size(address % kPageSize + size)) {
    const u64 offset = address - sys_shared_base;
    if (size && offset < sys_shared_size && size <= sys_shared_size - offset)
      users = {&page_users[offset / kPageSize], count};
  }
  // Every page has so many users at most.
  bool have_at_most(u16 most) const {
    return !users.empty() && std::ranges::all_of(users, [most](u16 now) { return now <= most; });
  }
};

PhysicalPage same_place(VirtualPage page) { return PhysicalPage{static_cast<u64>(page)}; }

// Made once: almost everything that the firmware does maps some memory.
const Descriptor kShared{*_ksq_mmu_attrs_to_descriptor(kMapUncached)};

// Calls `change` for every stretch of pages with a single user.
template <typename Change>
void for_single_users(const Pages& pages, Change change) {
  const auto users = pages.users;
  for (auto first = users.begin(); (first = std::find(first, users.end(), 1)) != users.end();) {
    const auto end = std::find_if(first, users.end(), [](u16 now) { return now != 1; });
    change(pages.first + static_cast<u64>(first - users.begin()), static_cast<u64>(end - first));
    first = end;
  }
}
}  // namespace

HostMemory::HostMemory(u64 address, u64 size, u32 user) : region_{{}, address, size, user} {
  const LockGuard guard(wiring);
  const Pages pages(address, size);
  if (!pages.have_at_most(kMostUsers - 1)) {
    mmu_log.LogFailure(region_);
    return;
  }
  for (u16& users : pages.users) ++users;
  for_single_users(pages, [](VirtualPage first, u64 count) {
    KSQ_require(_ksq_mmu_map_descriptor(same_place(first), first, count, kShared));
  });
  start_ = reinterpret_cast<const u8*>(address);
  size_ = size;
  mmu_log.LogEnter(region_);
}

HostMemory::~HostMemory() {
  if (!size_) return;
  const LockGuard guard(wiring);
  const Pages pages(reinterpret_cast<u64>(start_), size_);
  for_single_users(pages, [](VirtualPage first, u64 count) { KSQ_require(KSQ_mmu_unmap(first, count)); });
  for (u16& users : pages.users) --users;
  mmu_log.LogLeave(region_);
}

void HostMemory::write(u64 offset, const void* from, u64 size) const {
  std::memcpy(const_cast<u8*>(start_) + offset, from, room(offset, size));
}

void HostMemory::clear() const {
  if (size_) std::memset(const_cast<u8*>(start_), 0, size_);
}

bool is_host_memory(u64 address, u64 size) {
  const LockGuard guard(wiring);
  return Pages(address, size).have_at_most(kMostUsers);
}

bool keep_host_memory(u64 address, u64 size, u32 attributes, u32 user) {
  auto region = std::make_unique<CMMULogger::Region>(Link<CMMULogger>{}, address, size, user, true);
  const LockGuard guard(wiring);
  const Pages pages(address, size);
  if (!pages.have_at_most(0)) return false;
  std::ranges::fill(pages.users, kOurs);
  KSQ_require(KSQ_mmu_map(same_place(pages.first), pages.first, pages.count, attributes));
  mmu_log.LogEnter(*region.release());
  return true;
}

void give_back_host_memory(u64 address, u64 size) {
  const LockGuard guard(wiring);
  const Pages pages(address, size);
  std::ranges::fill(pages.users, 0);
  KSQ_require(KSQ_mmu_unmap(pages.first, pages.count));
  const std::unique_ptr<CMMULogger::Region> region(mmu_log.find(address));
  mmu_log.LogLeave(*region);
}

u64 CMMU::BaseRegionLength(u64 address) const {
  const LockGuard guard(wiring);
  const CMMULogger::Region* const region = mmu_log.find(address);
  return region ? region->size : 0;
}
void CMMU::MmuLog(Outputter out) const {
  const LockGuard guard(wiring);
  mmu_log.MmuLog(out);
}
void CMMU::Info(Outputter out) const {
  CObject::Info(out);
  MmuLog(out);
}
