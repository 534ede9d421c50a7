// Events for the host, in classes that the host can disable. A disabled event only costs a load and a test.
#pragma once
#include "gpu/memory/settings.h"
#include "gpu/protocol/events.h"

void kpqEventRingPost(u32 code, u32 argument, u64 argument_0, u64 argument_1, u64 argument_2, u64 argument_3);

inline bool is_reported(GpuEvent event) {
  return kpqSettings.event_classes >> (static_cast<u32>(event) >> 8) & 1;
}

inline void report(GpuEvent event, u64 argument_0 = 0, u64 argument_1 = 0, u64 argument_2 = 0,
                   u64 argument_3 = 0) {
  if (is_reported(event))
    kpqEventRingPost(static_cast<u32>(event), 0, argument_0, argument_1, argument_2, argument_3);
}
