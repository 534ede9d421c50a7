// Which memory the framework has mapped: the host's only while somebody uses it, page by page. HostMemory and LentMemory
// are what others use.
#pragma once
#include "neural/framework/memory/mmu_logger.h"

class CMMU : public CObject {
 public:
  static inline CMMU* instance = nullptr;

  // Without wiring all of the host's memory stays mapped, and only the users are counted.
  CMMU(const char* name, CObject* parent, bool has_wiring = true, bool has_log = true);
  ~CMMU() override { instance = nullptr; }

  // False: not all of it is the host's, or it is ours, or somebody uses what shall be ours.
  [[nodiscard]] static bool WireShared(CMMULogger::Region& region);
  static void UnwireShared(CMMULogger::Region& region);
  static CMMULogger::Region* find_ours(u64 address);  // the one from there on, or null
  // Whole pages for a heap, for good: gives where they begin, and their size. Null: there are none, or it is in use.
  static void* WireHeap(void* base, u64* size);

  u64 BaseRegionLength(u64 address) const;  // of what the host has lent us there; 0: nothing
  void MmuLog(Outputter out) const;
  void Info(Outputter out) const override;
};

// Whether all of it is the host's own, for addresses that go to a device.
bool is_host_memory(u64 address, u64 size);
