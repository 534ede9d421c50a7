#include "hub/framework/trace/events.h"

#include <cstddef>

#include "hub/framework/time.h"
#include "kernel/trace/pulvo.h"

constinit std::array<u32, 64> HMX_trace_wanted = [] {
  std::array<u32, 64> all;
  all.fill(~0u);
  return all;
}();

void HMX_trace_write_event(TraceEventCode code, TraceEvent& event) {
  constexpr u32 kMark = 0x0C00'0003;
  static constinit u32 sequence = 0;
  const u32 event_class = code.event_class, subclass = code.subclass;
  if (!_ksq_pulvo_active || !(HMX_trace_wanted[event_class] >> subclass % 32 & 1)) return;
  event.event = subclass << 8 | event_class << 16 | kMark;
  event.sequence = __atomic_add_fetch(&sequence, 1, __ATOMIC_RELAXED);
  if (!event.time) event.time = HMX_timebase_now();
  const u64 size = offsetof(TraceEvent, arguments) + event.count * sizeof(u32);
  KSQ_pulvo_trace_buffer_add_bytes({reinterpret_cast<const u8*>(&event), size});
}
