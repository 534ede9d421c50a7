// Debug events of 32 bytes, filtered by class and subclass, in a ring that the host reads through endpoint 3.
#pragma once
#include "kernel/protocol/kdebug_format.h"
#include "kernel/threads/workloop.h"

struct KSQ_dev_handle;

// The image may change these settings before KSQ_kdebug_init.
struct KdebugSettings {
  u32 capacity = kKdebugHostRingCapacity;  // number of events in the host's ring
  // true: the coprocessor provides the ring and shares it with the host; false: the host may provide a ring.
  bool own_ring = false;
  bool local_only = false;  // the host is not notified of the ring
  void* preset_ring = nullptr;
  u64 preset_ring_size = 0;
  u32 local_capacity = kKdebugLocalRingCapacity;
  u32 endpoint = 3;
  KSQ_workloop* workloop = nullptr;  // null: uses the workloop of the system endpoints
};
extern KdebugSettings KSQ_kdebug_settings;

extern KSQ_dev_handle& KSQ_dev_kdebug_mbi;

void KSQ_kdebug_init();
void KSQ_kdebug_set_time_type();
void _ksq_kdebug_alloc_local_ring();  // allocates a ring for events that are recorded before the host provides one
// Despite its name, does not change the filter: restores the default id of the event that marks lost events, see
// KdebugRecorder::lost_events_id.
void _ksq_kdebug_set_default_filter();

// Set while events are recorded. Callers with many events can check this before they prepare them.
inline bool _ksq_kdebug_is_recording = false;

// May be called in any context. Returns the recorded event, or null if it was dropped. Only four arguments are
// recorded; some callers pass a fifth.
const KdebugEvent* _ksq_kdebug_record(u32 debug_id, u32 count, u64 first = 0, u64 second = 0, u64 third = 0,
                                      u64 fourth = 0, u64 fifth = 0);
