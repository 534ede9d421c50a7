#include "neural/engine/reports/trace_points.h"

#include <algorithm>

#include "kernel/time/timer.h"
#include "neural/framework/objects/logger.h"
#include "neural/framework/reports/time_code.h"

bool TracePoints::add(u16 point, const u32 (&values)[4]) {
  const LockGuard guard(traceBufferMutex);
  if (count_ == kCapacity) {
    ZQM_MESSAGE("All %d of trace buffer cache is used. (trace point drops)", kMaxGroups);
    return false;
  }
  TracePoint& next = points_[(first_ + count_++) % kCapacity];
  next.id = CVRB_CMD_CH_SIGNPOST_NOTIFICATION;
  next.point = point;
  std::ranges::copy(values, next.values);
  next.time_code = IspTimeCodeGet();
  next.microseconds = _ksq_timer_ticks_to_us(_ksq_timebase_now());
  return count_ > TraceGroup::kMaxPoints && count_ % TraceGroup::kMaxPoints == 1;
}

u32 TracePoints::pop_group(TracePoint* to) {
  const LockGuard guard(traceBufferMutex);
  const u32 count = std::min(count_, TraceGroup::kMaxPoints);
  for (u32 i = 0; i < count; ++i) to[i] = points_[(first_ + i) % kCapacity];
  first_ = (first_ + count) % kCapacity;
  count_ -= count;
  return count;
}
