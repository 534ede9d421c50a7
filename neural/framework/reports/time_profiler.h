// Records the latest named points in time, and prints the intervals between them.
#pragma once
#include <memory>

#include "neural/framework/objects/object.h"
#include "neural/framework/tasks/mutex.h"

class CTimeProfiler : public CObject {
 public:
  static inline CTimeProfiler* instance = nullptr;

  CTimeProfiler(const char* name, CObject* parent, int capacity, u64 (*time)(), u32 (*frequency)(),
                u32 (*to_microseconds)(u32 ticks));
  ~CTimeProfiler() override { instance = nullptr; }

  void ProfilingBegin();  // discards earlier points
  void ProfilingEnd();
  void Profiling(const char* name) { Profiling(name, static_cast<u32>(time_())); }
  void Profiling(const char* name, u32 time);  // has no effect before ProfilingBegin()
  void Show() const;
  void Info(PrintFunction out) const override;

 private:
  struct Record {
    char name[64];
    u32 time;
  };
  u32 next(u32 index) const { return index + 1 < capacity_ ? index + 1 : 0; }
  void print(PrintFunction out) const;

  const u32 capacity_;
  u64 (*const time_)();
  u32 (*const frequency_)();
  u32 (*const to_microseconds_)(u32 ticks);
  const std::unique_ptr<Record[]> records_;
  u32 first_ = 0, end_ = 0;  // one record always stays unused
  u32 start_time_ = 0, end_time_ = 0;
  bool is_running_ = false;
  _zqm_mutex lock_;
};
