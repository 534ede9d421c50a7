// Temporary access to memory for which the firmware only has a GPU address:
//
//   if (const MappedGpuRange list(buffer.page_list, context, size); list) ... list.as<u32>()[0]
//
// Each thread can have two such ranges at a time.
#pragma once
#include "common/types.h"

// Returns the range's address in the firmware. Returns 0 if the thread already has two ranges, if a part of the range
// has no physical memory, or if it exceeds 8 MB.
u64 kpqMapGpuRange(u64 gpu_address, u32 context, u64 size);
void kpqUnmapGpuRange(u64 gpu_address, u32 context);

class MappedGpuRange {
 public:
  MappedGpuRange(u64 gpu_address, u32 context, u64 size)
      : gpu_address_(gpu_address), context_(context), address_(kpqMapGpuRange(gpu_address, context, size)) {}
  ~MappedGpuRange() {
    if (address_) kpqUnmapGpuRange(gpu_address_, context_);
  }
  MappedGpuRange(const MappedGpuRange&) = delete;

  explicit operator bool() const { return address_; }
  template <typename Record>
  Record* as() const {
    return reinterpret_cast<Record*>(address_);
  }

 private:
  u64 gpu_address_;
  u32 context_;
  u64 address_;
};
