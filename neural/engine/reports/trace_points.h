// Collects trace points and passes them on in groups.
#pragma once
#include <memory>

#include "kernel/scheduler/lock.h"
#include "neural/protocol/host_calls.h"

// Subjects of trace points. There is none for the engine, whose trace points use kProgramTrace. The host requests each
// subject with a bit.
enum TraceType : u64 { kControllerTrace, kCommandTrace, kProgramTrace };

class TracePoints {
 public:
  static constexpr u32 kMaxGroups = 8;

  // Adds a trace point. Returns true if it is the first one after a full group, which the caller should then send.
  bool add(u16 point, const u32 (&values)[4]);
  u32 pop_group(TracePoint* to);  // copies the oldest points, at most one group, and returns their number
  u32 count() const {
    const LockGuard guard(traceBufferMutex);
    return count_;
  }

 private:
  static constexpr u32 kCapacity = kMaxGroups * TraceGroup::kMaxPoints;

  const std::unique_ptr<TracePoint[]> points_{new TracePoint[kCapacity]()};
  u32 first_ = 0, count_ = 0;
  mutable _ksq_lock traceBufferMutex;
};
