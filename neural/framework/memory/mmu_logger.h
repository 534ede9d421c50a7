// Records which parts of the host's memory are in use, and the latest changes.
#pragma once
#include "common/list.h"
#include "neural/framework/objects/object.h"

class CMMULogger {
 public:
  struct Region : Link<CMMULogger> {
    u64 address = 0, size = 0;
    // The tag with which the firmware requested the memory, or the line number of the user's code.
    u32 user = 0;
    // The host has lent the region to the firmware, so no other region may overlap it.
    bool is_reserved = false;
  };

  // Called when regions are mapped and unmapped, by one thread at a time.
  void LogEnter(Region& region);
  void LogLeave(Region& region);
  void LogFailure(const Region& region);
  Region* find(u64 address) const;  // returns the lent region that begins at this address, or null
  // Returns whether the region overlaps one with `is_reserved` or, if it has `is_reserved` itself, any other region.
  bool has_conflict(const Region& region) const;
  template <typename Visitor>
  void for_each_reserved_region(Visitor visit) const {
    for (const Region& region : regions_)
      if (region.is_reserved) visit(region);
  }

  void MmuLog(PrintFunction out) const;
  bool has_history = true;  // otherwise changes are only counted

 private:
  enum Operation : u32 { kWired, kUnwired, kWiringFailed, kUnwiringFailed, kOperationCount };
  static const char* operation_name(Operation operation);
  struct WiringEvent {
    Operation operation;
    u32 user, thread;
    u64 address, size;
  };
  void record(Operation operation, const Region& region);

  struct RegionRelation;  // position of a region relative to the others
  RegionRelation find_relation(const Region& region) const;
  void print_regions(PrintFunction out) const;
  void print_history(PrintFunction out) const;

  List<Region, CMMULogger> regions_;
  u64 counts_[kOperationCount] = {};
  static constexpr u32 kHistorySize = 256;
  WiringEvent history_[kHistorySize] = {};
  u32 next_ = 0;
};
