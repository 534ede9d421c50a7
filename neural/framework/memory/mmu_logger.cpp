#include "neural/framework/memory/mmu_logger.h"

#include "kernel/threads/thread.h"

void CMMULogger::record(Operation operation, const Region& region) {
  ++counts_[operation];
  if (!has_history) return;
  const _ksq_thread* const thread = _ksq_thread_get_current_thread_pointer();
  history_[next_] = {operation, region.user, thread ? thread->id : 0, region.address, region.size};
  next_ = next_ + 1 < kHistorySize ? next_ + 1 : 0;
}

void CMMULogger::LogEnter(Region& region) {
  regions_.append(&region);
  record(kWired, region);
}
void CMMULogger::LogLeave(Region& region) {
  regions_.remove(&region);
  record(kUnwired, region);
}
void CMMULogger::LogFailure(const Region& region) {
  if (region.size) record(kWiringFailed, region);
}

CMMULogger::Region* CMMULogger::find(u64 address) const {
  for (Region& region : regions_)
    if (region.is_reserved && region.address == address) return &region;
  return nullptr;
}

bool CMMULogger::has_conflict(const Region& requested) const {
  for (const Region& region : regions_)
    if ((requested.is_reserved || region.is_reserved) && requested.address < region.address + region.size &&
        region.address < requested.address + requested.size)
      return true;
  return false;
}

// How a region relates to the other wired regions. The report shows identical regions only once.
struct CMMULogger::RegionRelation {
  bool is_first = true;  // first of several identical regions
  u64 users = 0, children = 0;
  u64 parent;  // index of the surrounding region; its own index if there is none
};

CMMULogger::RegionRelation CMMULogger::find_relation(const Region& region) const {
  const auto contains = [](const Region& outer, const Region& inner) {
    return inner.address >= outer.address && inner.address + inner.size <= outer.address + outer.size;
  };
  RegionRelation place;
  u64 number = 0, own = 0;
  bool has_parent = false;
  for (const Region& other : regions_) {
    const bool is_around = contains(other, region), is_inside = contains(region, other);
    if (&other == &region) own = number;
    if (is_around && is_inside) {
      place.is_first &= place.users++ > 0 || &other == &region;
    } else if (is_inside) {
      ++place.children;
    } else if (is_around && !has_parent) {
      has_parent = true;
      place.parent = number;
    }
    ++number;
  }
  if (!has_parent) place.parent = own;
  return place;
}

const char* CMMULogger::operation_name(Operation operation) {
  constexpr const char* kNames[kOperationCount] = {"WIRED", "UNWIRED", "F_WIRING", "F_UNWIRING"};
  return kNames[operation];
}

void CMMULogger::print_regions(PrintFunction out) const {
  constexpr int kNoPool = -1;
  u64 number = counts_[kWired] - counts_[kUnwired];
  for (const Region* region = regions_.last_or_null(); region; region = regions_.before(region)) {
    --number;
    const RegionRelation place = find_relation(*region);
    if (place.is_first)
      out("[%4zu]:[%4zu] %10s: vir=%p, phy=%p, len=%#08x[%zu], %d, %d, %d, %d\n", std::size_t{number},
          std::size_t{place.parent}, operation_name(kWired), reinterpret_cast<void*>(region->address),
          reinterpret_cast<void*>(region->address), static_cast<u32>(region->size), std::size_t{region->size},
          kNoPool, static_cast<int>(place.users), static_cast<int>(place.children),
          static_cast<int>(region->user));
  }
}

void CMMULogger::print_history(PrintFunction out) const {
  out("  Wiring history index = %d\n", static_cast<int>(next_));
  for (u32 i = 0; i < kHistorySize; ++i) {
    const u32 index = (next_ + kHistorySize - 1 - i) % kHistorySize;
    const WiringEvent& change = history_[index];
    if (!change.size) return;
    out("[%4d]: %10s: vir=%p, len=%zu, poolId=%d, tid=%d, %d\n", static_cast<int>(index),
        operation_name(change.operation), reinterpret_cast<void*>(change.address), std::size_t{change.size},
        -1, static_cast<int>(change.thread), static_cast<int>(change.user));
  }
}

void CMMULogger::MmuLog(PrintFunction out) const {
  if (!out) return;
  const std::size_t wired = counts_[kWired], unwired = counts_[kUnwired], in_use = wired - unwired;
  if (in_use) {
    out("  Buffers operations = %zu\n", in_use);
    out("      Wired: successful = %zu, failed = %zu\n", wired, std::size_t{counts_[kWiringFailed]});
    out("    UnWired: successful = %zu, failed = %zu\n", unwired, std::size_t{counts_[kUnwiringFailed]});
    out("  LOG: Last %zu operations [total = %zu]:\n", in_use, wired + unwired);
    print_regions(out);
  } else {
    out("  LOG: There no wiring/unwiring operations\n");
  }
  print_history(out);
}
