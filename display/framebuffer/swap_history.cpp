#include "display/framebuffer/swap_history.h"

#include <algorithm>

#include "kernel/time/timer.h"

namespace GXV {
namespace {
void record_surfaces(const SwapRequest& request, SwapHistoryRecord& record) {
  for (u32 i = 0; i < kSwapLayerCount; ++i)
    if (const Surface* const surface = request.layers[i].surface.get()) {
      const SurfacePlane plane = surface->plane(0);
      record.layers[i] = {surface->id, plane.width, plane.height, surface->format, plane.size};
    }
}
}  // namespace

void SwapHistory::create_swap_record(SwapRequest* request, SwapStage stage) {
  const u64 now = _ksq_timebase_now();
  records_.push({.intent = kNoSwap, .stage = stage, .created = now, .changed = now});
  if (!request) return;
  SwapHistoryRecord& record = records_.newest();
  const GXVSwap& swap = request->swap;
  request->stage = stage;
  record.intent = swap.intent;
  record.swap_id = swap.swap_id;
  std::ranges::copy(swap.host_values, record.host_values);
  record.is_immediate = swap.is_immediate;
  record.goes_first = swap.goes_first;
}

SwapHistoryRecord* SwapHistory::find(u32 swap_id) {
  for (u32 i = records_.count(); i-- > 0;)
    if (SwapHistoryRecord& record = records_[i]; record.swap_id == swap_id) return &record;
  return nullptr;
}

void SwapHistory::update_swap_record(SwapRequest& request, SwapStage stage) {
  const GXVSwap& swap = request.swap;
  SwapHistoryRecord* const record = find(swap.swap_id);
  const bool stays_retired = record && record->stage == kRetired;
  if (!stays_retired) request.stage = stage;
  if (!record) return;
  std::ranges::copy(swap.host_values, record->host_values);
  record->is_immediate = swap.is_immediate;
  record->goes_first = swap.goes_first;
  if (stays_retired) return;
  record->intent = swap.intent;
  record->enabled = swap.enabled;
  record->completed = swap.completed;
  record->refresh_mode = swap.refresh_mode;
  record->stage = stage;
  switch (stage) {
    case kQueued: record_surfaces(request, *record); break;
    case kProgrammed: record->written_registers = std::exchange(request.written_registers, 0); break;
    case kStarted:
    case kBegun: break;
    default: record->changed = _ksq_timebase_now();
  }
}

}  // namespace GXV
