#include "neural/framework/memory/mmu.h"

#include <algorithm>
#include <span>

#include "kernel/scheduler/lock.h"
#include "neural/framework/memory/memory_layout.h"
#include "neural/framework/memory/wiring.h"
#include "neural/framework/objects/logger.h"

namespace {
constexpr u64 kMaxWindowSize = u64{1} << 30;
// Values of `page_users`: the number of a page's users, plus the flag kProvidedByHostFlag if the host has lent some of
// the page's bytes to the firmware. Heap pages have the value kHeapPageMarker.
constexpr u16 kProvidedByHostFlag = 1 << 15, kUserCountMask = kProvidedByHostFlag - 1,
              kHeapPageMarker = 0xFFFF, kMaxPageUsers = kUserCountMask - 1;
constexpr _sMemInfo kHostMemory{_sMemInfo::kHostMemory, _sMemInfo::kUncached},
    kHeap{_sMemInfo::kHeap, _sMemInfo::kCached};

_ksq_lock wiring;  // protects the following variables
constinit CMMULogger mmu_log;
bool has_wiring = true;
u16 page_users[kMaxWindowSize / kPageSize];

struct Pages {
  u64 start;
  std::span<u16> users;  // empty: the range is not completely in the host's memory

  Pages(u64 address, u64 size) : start(address / kPageSize * kPageSize) {
    const u64 offset = address - sys_shared_base;
    if (size && offset < sys_shared_size && size <= sys_shared_size - offset)
      users = {&page_users[offset / kPageSize], KSQ_mmu_pages_for_size(address % kPageSize + size)};
  }
  // Returns whether every page has at most `max_users` users and contains no memory lent to the firmware: with the flag
  // kProvidedByHostFlag, the value of a page always exceeds `max_users`.
  bool are_shared_by_at_most(u16 max_users) const {
    return !users.empty() && std::ranges::all_of(users, [max_users](u16 now) { return now <= max_users; });
  }
  bool can_be_shared() const {
    return !users.empty() && std::ranges::all_of(users, [](u16 now) {
      return now != kHeapPageMarker && (now & kUserCountMask) < kMaxPageUsers;
    });
  }
  void mark_reserved() const {
    for (u16& now : users) now |= kProvidedByHostFlag;
  }
};

// Returns whether the region can be used. Memory that the host lends to the firmware (`is_reserved`) must not overlap
// any other region, while all other regions may overlap each other. Since hosts may pack their memory tightly, a page
// can contain lent memory and other regions next to each other.
bool can_reserve(const CMMULogger::Region& region, const Pages& pages) {
  return pages.are_shared_by_at_most(region.is_reserved ? 0 : kMaxPageUsers - 1) ||
         (pages.can_be_shared() && !mmu_log.has_conflict(region));
}

// Clears kProvidedByHostFlag on the pages of a region that is no longer lent to the firmware. The flag stays set on the
// first and the last page if they also contain another lent region.
void clear_reservations(const Pages& pages) {
  for (u16& now : pages.users) now &= kUserCountMask;
  mmu_log.for_each_reserved_region(
      [](const CMMULogger::Region& other) { Pages(other.address, other.size).mark_reserved(); });
}

bool log_mapping_failure(KSQ_status status, const void* address, u64 size) {
  if (status == KSQ_ST_OK) return true;
  CLogger::Print("sts 0x%x %p, 0x%lx\n", status, address, static_cast<unsigned long>(size));
  mmu_log.MmuLog(CLogger::Print);
  return false;
}

// Applies `change` to each sequence of pages that have exactly one user each.
template <typename Change>
bool for_each_unshared_range(const Pages& pages, Change change) {
  if (!has_wiring) return true;
  const auto users = pages.users;
  const auto is_single = [](u16 now) { return (now & kUserCountMask) == 1; };
  bool is_all_done = true;
  auto first = std::ranges::find_if(users, is_single);
  while (first != users.end()) {
    const auto end = std::ranges::find_if_not(first, users.end(), is_single);
    const auto* const address =
        reinterpret_cast<const void*>(pages.start + static_cast<u64>(first - users.begin()) * kPageSize);
    const u64 size = static_cast<u64>(end - first) * kPageSize;
    is_all_done &= log_mapping_failure(change(address, size), address, size);
    first = std::ranges::find_if(end, users.end(), is_single);
  }
  return is_all_done;
}

bool add_page_user(const Pages& pages) {
  for (u16& users : pages.users) ++users;
  return for_each_unshared_range(
      pages, [](const void* address, u64 size) { return _zqmMMUWire(address, address, size, &kHostMemory); });
}
void remove_page_user(const Pages& pages) {
  for_each_unshared_range(
      pages, [](const void* address, u64 size) { return _zqmMMUUnwire(address, size, &kHostMemory); });
  for (u16& users : pages.users) --users;
}
}  // namespace

CMMU::CMMU(const char* name, CObject* parent, bool is_wiring, bool has_log) : CObject(name, parent) {
  instance = this;
  _zqmMMUInit(true);
  has_wiring = is_wiring;
  mmu_log.has_history = has_log;
  if (!has_wiring) {
    const auto* const window = reinterpret_cast<const void*>(round_up(sys_shared_base, kPageSize));
    log_mapping_failure(_zqmMMUWire(window, window, sys_shared_size / kPageSize * kPageSize, &kHostMemory),
                        window, sys_shared_size);
  }
}

bool CMMU::WireShared(CMMULogger::Region& region) {
  const LockGuard guard(wiring);
  const Pages pages(region.address, region.size);
  const bool may_have_it = can_reserve(region, pages);
  if (!may_have_it || !add_page_user(pages)) {
    if (may_have_it) remove_page_user(pages);
    mmu_log.LogFailure(region);
    return false;
  }
  if (region.is_reserved) pages.mark_reserved();
  mmu_log.LogEnter(region);
  return true;
}

void CMMU::UnwireShared(CMMULogger::Region& region) {
  const LockGuard guard(wiring);
  const Pages pages(region.address, region.size);
  remove_page_user(pages);
  mmu_log.LogLeave(region);
  if (region.is_reserved) clear_reservations(pages);
}

void* CMMU::WireHeap(void* base, u64* size) {
  void* const heap = _zqmMMUGetHeapVirtualAddress(&base, size);
  if (!heap) return nullptr;
  const LockGuard guard(wiring);
  const Pages pages(reinterpret_cast<u64>(heap), *size);
  if (!pages.users.empty() && !pages.are_shared_by_at_most(0)) return nullptr;
  const KSQ_status status = _zqmMMUWire(heap, heap, *size, &kHeap);
  if (status != KSQ_ST_OK) {
    CLogger::Print("sts 0x%x virt_addr:%p, phy_addr:0x%lx len:0x%lx\n", status, heap,
                   reinterpret_cast<unsigned long>(heap), static_cast<unsigned long>(*size));
    return nullptr;
  }
  std::ranges::fill(pages.users, kHeapPageMarker);
  return heap;
}

CMMULogger::Region* CMMU::find_reserved(u64 address) {
  const LockGuard guard(wiring);
  return mmu_log.find(address);
}
u64 CMMU::BaseRegionLength(u64 address) const {
  const CMMULogger::Region* const region = find_reserved(address);
  return region ? region->size : 0;
}
void CMMU::MmuLog(PrintFunction out) const {
  const LockGuard guard(wiring);
  mmu_log.MmuLog(out);
}
void CMMU::Info(PrintFunction out) const {
  CObject::Info(out);
  MmuLog(out);
}

bool is_host_memory(u64 address, u64 size) {
  const LockGuard guard(wiring);
  return can_reserve({{}, address, size}, {address, size});
}
