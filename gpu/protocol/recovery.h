// The state of a recovery after a fault or a hang of the GPU, for the host.
#pragma once
#include "gpu/protocol/layout.h"

struct [[gnu::packed]] GpuRecovery {
  enum State : u32 { kNone, kSuspected, kRecovering };

  u32 state, host_asked, drops_work, counts[kDataMasters], total;
  u32 has_queue;  // whether `queue` identifies the queue that caused the recovery
  u32 queue, has_instance, instance, has_data_master, data_master, matches;
  u32 reason;  // 0: a hang or a fault, 2: compute work that did not stop
  u64 time;    // in nanoseconds
};
static_assert(sizeof(GpuRecovery) == 0x44);
