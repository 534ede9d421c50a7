#include "dmashim/perf.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "dmashim/host_endpoint.h"
#include "dmashim/host_memory.h"
#include "kernel/exceptions/interrupts.h"
#include "kernel/memory/cache.h"
#include "kernel/time/timer.h"

namespace {
ShimStatistics statistics;
u64 reset_at, busy_since, idle_since, interrupted_at;
u64 channel_since[std::size(statistics.channels)];
constinit HostMemory buffer;

u64 take(u64& start) {  // the time since, once
  const u64 elapsed = start ? _ksq_timebase_now() - start : 0;
  start = 0;
  return elapsed;
}

void write_statistics() {
  statistics.elapsed = _ksq_timebase_now() - reset_at;
  const auto to = buffer.bytes();
  const u64 size = std::min(to.size(), sizeof statistics);
  if (!size) return;
  std::memcpy(to.data(), &statistics, size);
  KSQ_cache_clean(to.data(), size);
}

struct PerfEndpoint final : HostEndpoint {
  PerfEndpoint() : HostEndpoint(kPerfEndpoint) { register_endpoint(this); }

  void handle_message(HostMessage request) override {
    ep_log_message(this, request);
    switch (request.opcode) {
      case kWriteStatistics: write_statistics(); break;
      case kResetStatistics: perf_reset(); break;
      case kSetParameter:
        if (!set_parameter(request.parameter, static_cast<u32>(request.data)))
          return ep_reply_error(this, request, kBadParameter);
        break;
      default: return ep_reply_error(this, request, kUnsupported);
    }
    ep_reply(this, request, kAcknowledge);
  }

  static bool set_parameter(u32 parameter, u32 value) {
    switch (parameter) {
      case kStatisticsPage: return buffer.set_page(value);
      case kStatisticsSize: return buffer.set_count(value);
      default: return false;
    }
  }
};
[[gnu::init_priority(103)]] PerfEndpoint perf_endpoint;
}  // namespace

void perf_reset() {
  const InterruptsOff masked;
  busy_since = idle_since = interrupted_at = 0;
  std::fill(std::begin(channel_since), std::end(channel_since), 0);
  statistics = {};
  reset_at = _ksq_timebase_now();
}

void perf_busy_begin() { busy_since = _ksq_timebase_now(); }
void perf_busy_end() { statistics.busy += take(busy_since); }
void perf_idle_begin() { idle_since = _ksq_timebase_now(); }
void perf_idle_end() { statistics.idle += take(idle_since); }
void perf_count_pass() { ++statistics.passes; }
void perf_count_sleep() { ++statistics.sleeps; }
void perf_irq_begin() { interrupted_at = _ksq_timebase_now(); }
void perf_irq_end() { statistics.interrupts += take(interrupted_at); }

void perf_channel_begin(u32 channel, u32 direction) {
  const u32 k = channel * 2 + direction;
  if (k < std::size(channel_since)) channel_since[k] = _ksq_timebase_now();
}
void perf_channel_end(u32 channel, u32 direction) {
  const u32 k = channel * 2 + direction;
  if (k < std::size(channel_since)) statistics.channels[k] += take(channel_since[k]);
}
