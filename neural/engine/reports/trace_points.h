// Trace points on their way to the host, which gets them in groups.
#pragma once
#include <memory>

#include "kernel/threads/lock.h"
#include "neural/protocol/host_calls.h"

// What they tell of; the engine's are those of programs. The host asks for each type by its bit.
enum TraceType : u64 { kOfController, kOfCommands, kOfPrograms };

class TracePoints {
 public:
  static constexpr u32 kGroups = 8;

  // Whether it is the first one behind a full group.
  bool add(u16 point, const u32 (&values)[4]);
  u32 take(TracePoint* to);  // the oldest, at most a group; gives their number
  u32 count() const {
    const LockGuard guard(traceBufferMutex);
    return count_;
  }

 private:
  static constexpr u32 kSize = kGroups * TraceGroup::kMost;

  const std::unique_ptr<TracePoint[]> points_{new TracePoint[kSize]()};
  u32 first_ = 0, count_ = 0;
  mutable _ksq_lock traceBufferMutex;
};
