// The state of a recovery after a fault or a hang of the GPU, for the host.
#pragma once
#include "gpu/protocol/layout.h"

struct [[gnu::packed]] GpuRecoveryRecord {
  enum State : u32 { kNone, kHangSuspected, kInProgress };
  enum Reason : u32 { kHangOrFault = 0, kIgnoredStop = 2 };  // kIgnoredStop: compute work did not stop

  u32 state;
  u32 host_requested;  // the host has requested this recovery
  u32 drops_work;      // the last recovery has discarded all work, as the host requested
  // The number of recoveries during which each data master was stalled, and of all recoveries. Never reset by the
  // firmware.
  u32 counts[kDataMasterCount], total;
  u32 has_queue;  // whether `queue` identifies the queue that caused the recovery
  u32 queue, has_instance, instance, has_data_master, data_master;
  // After a page fault: the number of pieces of work that may have caused it. Otherwise: the number of queues with
  // running work.
  u32 matches;
  u32 reason;  // a Reason
  u64 time;    // in nanoseconds
};
static_assert(sizeof(GpuRecoveryRecord) == 0x44);
