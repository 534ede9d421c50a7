// Allocates and frees pages of parameter buffers. The state of each buffer is in its register window, which the
// firmware may only change while the buffer is not in use.
#pragma once
#include <deque>
#include <functional>
#include <set>

#include "soc/storage.h"

namespace soc {

class GpuBufferManager : public RegisterStorage {
 public:
  bool allocate_page(u32 slot);  // allocates a page; returns false if none is free
  void free_pages(u32 slot, u32 pages);
  u32 pages_in_use(u32 slot) const;

  void hold(u32 slot, bool on) {
    if (on)
      held_.insert(slot);
    else
      held_.erase(slot);
  }
  bool is_held(u32 slot) const { return held_.contains(slot); }
  // Returns whether the GPU's current work uses the buffer. The GPU may then allocate pages of the buffer at any time,
  // so the firmware must not change the buffer's state.
  std::function<bool(u32 slot)> is_used;
  std::function<u32&(u64 gpu_address)> memory;  // gives access to the page lists

  void write(u64 offset, int width, u64 value) override;

 private:
  u32& page_list_entry(u32 slot, u64 index) const;

  std::set<u32> held_;
  std::map<u32, std::deque<u32>> allocated_;  // allocated pages of each slot
};

}  // namespace soc
