// The history of the last swaps, to help find the cause of a wrong picture.
#pragma once
#include "common/value_ring.h"
#include "display/surfaces/swap_request.h"

namespace GXV {

struct SwapHistoryRecord {
  struct Layer {
    u32 surface_id, width, height, format, size;
  };

  u32 intent;
  u32 written_registers;
  std::array<Layer, kSwapLayerCount> layers;
  SwapStage stage;
  u32 swap_id;           // 0: no swap; the panel's timings were switched on or off
  u64 created, changed;  // times in ticks
  u64 host_values[2];
  u32 enabled, completed;
  u32 refresh_mode;
  bool is_immediate, goes_first;
};

class SwapHistory {
 public:
  static constexpr u32 kMaxRecords = 50;

  // If `request` is null, the stage belongs to no swap.
  void create_swap_record(SwapRequest* request, SwapStage stage);
  void update_swap_record(SwapRequest& request, SwapStage stage);
  void clear() { records_.clear(); }

  u32 count() const { return records_.count(); }
  const SwapHistoryRecord& operator[](u32 age) const {  // 0: the newest
    return records_[count() - 1 - age];
  }

 private:
  SwapHistoryRecord* find(u32 swap_id);

  ValueRing<SwapHistoryRecord, kMaxRecords> records_;
};

}  // namespace GXV
