// A range of the host's physical memory that is mapped as long as the object exists.
#pragma once
#include "kernel/memory/mc.h"

class PhysicalMemory {
 public:
  PhysicalMemory(u64 physical, u64 size) {
    status = KSQ_mc_register_remote(physical, size, &address_, &cookie_, 0);
    if (status == KSQ_ST_OK) status = KSQ_mc_assume(cookie_);
  }
  ~PhysicalMemory() {
    if (cookie_ == KSQ_MC_INVALID_COOKIE) return;
    ignore(KSQ_mc_release(cookie_, false));
    ignore(KSQ_mc_destroy(cookie_));
  }
  PhysicalMemory(const PhysicalMemory&) = delete;

  KSQ_status status;  // KSQ_ST_OK if the memory can be read

  template <typename Record>
  const Record* as(u64 offset = 0) const {
    return reinterpret_cast<const Record*>(static_cast<const u8*>(address_) + offset);
  }

 private:
  void* address_;
  KSQ_mc_cookie cookie_;
};
