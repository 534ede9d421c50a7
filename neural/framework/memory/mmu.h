// Tracks which memory the framework has mapped: pages of the host's memory are only mapped while they are used. Other
// modules use HostMemory and HostAllocation instead.
#pragma once
#include "neural/framework/memory/mmu_logger.h"

class CMMU : public CObject {
 public:
  static inline CMMU* instance = nullptr;

  // If `has_wiring` is false, all of the host's memory stays mapped, and its users are only counted.
  CMMU(const char* name, CObject* parent, bool has_wiring = true, bool has_log = true);
  ~CMMU() override { instance = nullptr; }

  // Returns false if the region is not completely in the host's memory, or if it overlaps memory that the host has lent
  // to the firmware. If the region itself is such a loan (`is_reserved`), it must not overlap any region in use.
  [[nodiscard]] static bool WireShared(CMMULogger::Region& region);
  static void UnwireShared(CMMULogger::Region& region);
  // Returns the lent region that begins at this address, or null.
  static CMMULogger::Region* find_reserved(u64 address);
  // Permanently reserves all whole pages in a range of memory for a heap. Returns their start, and their total size in
  // `size`. Returns null if the range contains no whole page, or if one of the pages is in use.
  static void* WireHeap(void* base, u64* size);

  u64 BaseRegionLength(u64 address) const;  // size of the lent region at this address; 0: none
  void MmuLog(PrintFunction out) const;
  void Info(PrintFunction out) const override;
};

// Returns whether the whole range is in the host's memory and not lent to the firmware. Addresses from the host must
// pass this check before a device uses them.
bool is_host_memory(u64 address, u64 size);
