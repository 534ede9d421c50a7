// Which of the host's memory we use, and how that has changed lately.
#pragma once
#include "common/list.h"
#include "neural/framework/objects/object.h"

class CMMULogger {
 public:
  struct Region : Link<CMMULogger> {
    u64 address = 0, size = 0;
    u32 user = 0;          // the line of code, or the tag that the host knows
    bool is_ours = false;  // lent to us: nobody else's request is part of it
  };

  // By whoever maps and unmaps, one after the other.
  void LogEnter(Region& region);
  void LogLeave(Region& region);
  void LogFailure(const Region& region);
  Region* find(u64 address) const;                // the one that is ours from there on, or null
  bool has_conflict(const Region& wanted) const;  // some of its bytes are ours, or used and shall be ours
  template <typename Visitor>
  void for_ours(Visitor visit) const {
    for (const Region& region : regions_)
      if (region.is_ours) visit(region);
  }

  void MmuLog(Outputter out) const;
  bool has_history = true;  // otherwise changes are only counted

 private:
  enum Operation : u32 { kWired, kUnwired, kWiringFailed, kUnwiringFailed, kOperations };
  static const char* name_of(Operation operation);
  struct Change {
    Operation operation;
    u32 user, thread;
    u64 address, size;
  };
  void note(Operation operation, const Region& region);

  struct Place;  // of a region among the others
  Place find_place(const Region& region) const;
  void tell_regions(Outputter out) const;
  void tell_history(Outputter out) const;

  List<Region, CMMULogger> regions_;
  u64 counts_[kOperations] = {};
  static constexpr u32 kHistory = 256;
  Change history_[kHistory] = {};
  u32 next_ = 0;
};
