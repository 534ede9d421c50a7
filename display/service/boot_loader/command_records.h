// Stores the surfaces of a swap that the boot loader describes layer by layer, until the swap is submitted.
#pragma once
#include <optional>
#include <vector>

#include "display/surfaces/swap_request.h"
#include "kernel/scheduler/lock.h"

class CommandRecordQueue {
 public:
  Ref<GXV::Surface> create();  // creates a surface that has only an identifier so far
  Ref<GXV::Surface> find(u32 id) const;
  bool remove(const GXV::Surface& surface);

  // Sets the address of a surface's pixels, as seen by the display.
  void set_value(u32 id, u64 address);
  std::optional<u64> value(u32 id) const;

 private:
  struct Record {
    Ref<GXV::Surface> surface;
    std::optional<u64> address;
  };

  mutable _ksq_lock lock_;  // protects the members below
  std::vector<Record> records_;
  u32 last_id_ = 0;
};
