#include "dmashim/perf.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "dmashim/host_endpoint.h"
#include "dmashim/host_memory.h"
#include "kernel/core/interrupts.h"
#include "kernel/memory/cache.h"
#include "kernel/time/timer.h"

namespace {
constinit ShimStatistics statistics{};
constinit HostMemory buffer;

struct ActivityStartTimes {  // start time of each activity; 0: it is not running
  u64 busy, idle, interrupt;
  u64 channels[std::size(ShimStatistics{}.channels)];
} starts;
u64 reset_at, sleep_began_at;

void add_time_since(u64& start, u64& total) {
  if (start) total += _ksq_timebase_now() - start;
  start = 0;
}

void write_statistics() {
  statistics.elapsed = _ksq_timebase_now() - reset_at;
  const auto to = buffer.bytes();
  const u64 size = std::min(to.size(), sizeof statistics);
  if (!size) return;
  std::memcpy(to.data(), &statistics, size);
  KSQ_cache_clean(to.data(), size);
}

bool set_statistics_buffer(u32 parameter, u32 value) {
  switch (parameter) {
    case kStatisticsPage: return buffer.set_page(value);
    case kStatisticsSize: return buffer.set_unit_count(value);
    default: return false;
  }
}

struct PerfEndpoint final : HostEndpoint {
  using HostEndpoint::HostEndpoint;

  void handle_message(HostMessage request) override {
    ep_log_message(this, request);
    switch (request.opcode) {
      case kWriteStatistics: write_statistics(); break;
      case kResetStatistics: perf_reset(); break;
      case kSetParameter:
        if (set_statistics_buffer(request.parameter, request.data)) break;
        ep_reply_error(this, request, kBadParameter);
        return;
      default: ep_reply_error(this, request, kUnsupported); return;
    }
    ep_reply(this, request, kAcknowledge);
  }
};
constinit PerfEndpoint perf{kPerfEndpoint};
}  // namespace

constinit HostEndpoint& perf_endpoint = perf;

void perf_reset() {
  const InterruptGuard masked;
  starts = {};
  statistics = {};
  reset_at = _ksq_timebase_now();
}

// A sleep must not begin between reading the time and storing it, so interrupts are masked.
void perf_busy_begin() {
  const UnmeasuredInterruptGuard masked;
  starts.busy = _ksq_timebase_now();
}
void perf_busy_end() {
  const UnmeasuredInterruptGuard masked;
  add_time_since(starts.busy, statistics.busy);
}
void perf_idle_begin() {
  const UnmeasuredInterruptGuard masked;
  starts.idle = _ksq_timebase_now();
}
void perf_idle_end() {
  const UnmeasuredInterruptGuard masked;
  add_time_since(starts.idle, statistics.idle);
}
void perf_sleep_begin() { sleep_began_at = _ksq_timebase_now(); }
// Counts the sleep as idle time, even if it has interrupted a pass of the main loop, which continues now.
void perf_sleep_end() {
  if (starts.idle) return;  // the main loop was idle, and this time is already being measured
  const u64 duration = _ksq_timebase_now() - sleep_began_at;
  statistics.idle += duration;
  if (starts.busy) starts.busy += duration;  // 0 after a reset of the statistics, until the next pass
}
void perf_count_pass() { ++statistics.passes; }
void perf_count_sleep() { ++statistics.sleeps; }
void perf_irq_begin() { starts.interrupt = _ksq_timebase_now(); }
void perf_irq_end() { add_time_since(starts.interrupt, statistics.interrupts); }

u64 perf_channel_begin(u32 channel, u32 direction) {
  const u64 now = _ksq_timebase_now();
  const u32 k = channel * 2 + direction;
  if (k < std::size(starts.channels)) starts.channels[k] = now;
  return now;
}
u64 perf_channel_end(u32 channel, u32 direction) {
  const u64 now = _ksq_timebase_now();
  const u32 k = channel * 2 + direction;
  if (k < std::size(starts.channels)) statistics.channels[k] += now - starts.channels[k];
  return now;
}
