// Measures the durations of named pieces of work.
#pragma once
#include "kernel/scheduler/lock.h"
#include "neural/framework/objects/logger.h"
#include "neural/framework/reports/time_code.h"

class CProfileUtility {
 public:
  static constexpr u32 kMaxNodeNum = 20;
  struct Node {
    u64 start, ticks;
    u32 measurements;
    bool runs, is_used;
  };

  CProfileUtility(const char* const* names, u32 numNodes) : names_(names), count_(numNodes) {
    ZQM_ASSERT(numNodes < kMaxNodeNum);
  }

  void startNode(u32 index) {
    const LockGuard guard(mutex_);
    Node& node = nodes_[index];
    node.is_used = node.runs = true;
    node.start = IspTimeCodeGet();
    last_ = index;
  }
  void stopNode(u32 index) {
    const LockGuard guard(mutex_);
    Node& node = nodes_[index];
    node.ticks += IspTimeCodeGet() - node.start;
    ++node.measurements;
    node.runs = false;
  }

  const Node& node(u32 index) const { return nodes_[index]; }
  const char* name(u32 index) const { return index < count_ ? names_[index] : ""; }
  u32 last_started_work() const { return last_; }  // number of the work that started last; ~0: none

 private:
  const char* const* const names_;
  const u32 count_;
  Node nodes_[kMaxNodeNum] = {};
  u32 last_ = ~0u;
  _ksq_lock mutex_;
};
