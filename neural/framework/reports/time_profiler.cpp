#include "neural/framework/reports/time_profiler.h"

#include <cstring>

#include "neural/framework/objects/logger.h"

namespace {
// Returns the ticks between two times. If the counter has wrapped around in between, the result is one tick too small,
// as the host's tools expect.
constexpr u32 elapsed(u32 later, u32 earlier) {
  return later >= earlier ? later - earlier : ~u32{0} - earlier + later;
}
}  // namespace

CTimeProfiler::CTimeProfiler(const char* name, CObject* parent, int capacity, u64 (*time)(),
                             u32 (*frequency)(), u32 (*to_microseconds)(u32 ticks))
    : CObject(name, parent),
      capacity_(static_cast<u32>(capacity)),
      time_(time),
      frequency_(frequency),
      to_microseconds_(to_microseconds),
      records_(new Record[capacity_]()) {
  instance = this;
}

void CTimeProfiler::ProfilingBegin() {
  if (is_running_) return;
  const CScopedLock guard(&lock_);
  start_time_ = static_cast<u32>(time_());
  first_ = end_ = 0;
  is_running_ = true;
}

void CTimeProfiler::ProfilingEnd() {
  if (!is_running_) return;
  const CScopedLock guard(&lock_);
  end_time_ = static_cast<u32>(time_());
  is_running_ = false;
}

void CTimeProfiler::Profiling(const char* name, u32 time) {
  if (!is_running_) return;
  const CScopedLock guard(&lock_);
  Record& record = records_[end_];
  record.time = time;
  std::strncpy(record.name, name, sizeof record.name - 1);
  end_ = next(end_);
  if (end_ != first_) return;
  first_ = next(first_);
  start_time_ = records_[first_].time;
}

void CTimeProfiler::Show() const { print(CLogger::Print); }

void CTimeProfiler::print(PrintFunction out) const {
  out("  Profiling: start #%d (%#x) end #%d (%#x)\n", static_cast<int>(first_), start_time_,
      static_cast<int>(end_), end_time_);
  for (u32 i = first_; i != end_; i = next(i)) {
    const Record& record = records_[i];
    const u32 before = records_[(i ? i : capacity_) - 1].time;
    out("EVT#%d: %s @ %#x, (%f), diff: %d us, delta: %d us\n", static_cast<int>(i), record.name, record.time,
        static_cast<double>(static_cast<float>(record.time) / static_cast<float>(frequency_())),
        static_cast<int>(to_microseconds_(elapsed(record.time, start_time_))),
        static_cast<int>(to_microseconds_(elapsed(record.time, before))));
  }
}

void CTimeProfiler::Info(PrintFunction out) const {
  CObject::Info(out);
  print(out);
}
