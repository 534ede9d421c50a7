#include "hub/framework/logging/packed_log.h"

#include "hub/framework/log.h"
#include "hub/framework/logging/flusher.h"
#include "hub/framework/run_loops/run_loop.h"
#include "kernel/assert.h"
#include "kernel/host/endpoint.h"
#include "kernel/power/power.h"

namespace {
constexpr u32 kLogEndpointNumber = 8, kLogBufferSize = 8192;
constexpr u32 kEndpointStartPollInterval = 1'000'000;  // in microseconds
// Delay of the first log output to the host, in microseconds; ends early if the host wakes.
constexpr u64 kFirstOutputDelay = 30'000'000;

constinit LogCoalescer coalescer;
constinit bool is_ready = false;

struct ResumeOnHostWake {
  void resume();

  TimerRunLoopEventSource source{};
  bool is_pending = true;
};
constinit ResumeOnHostWake resumption;

constinit _ksq_lock lock;  // protects the levels
constinit LogLevels levels;
constinit bool is_host_awake = true;

u8 apply_log_levels() {
  const u8 level = is_host_awake ? levels.awake : levels.asleep;
  if (level >= LogCoalescer::kLowestLevel && level <= 7) coalescer.minimum_level = level;
  return level;
}

void ResumeOnHostWake::resume() {
  is_pending = false;
  source.stop();
  HMX_log_flusher.setPaused(false);
  HMX_log(1, "BEV os log persistence resumed");
  HMX_os_log(4, "BEV os log persistence resumed");
}

void on_host_power_changed(void*, const KSQ_power_change& change) {
  if (!change.is_power_up() && !change.is_power_down()) return;
  u8 level;
  {
    const LockGuard guard(lock);
    is_host_awake = change.is_power_up();
    level = apply_log_levels();
  }
  HMX_os_log(4, "BEV log power transition %s, new level = %d", is_host_awake ? "awake" : "sleep", level);
  if (!resumption.is_pending) return HMX_log_flusher.setPaused(!is_host_awake);
  if (is_host_awake)
    resumption.source.signal_after(0);
  else
    resumption.source.stop();
}
}  // namespace

LogCoalescer* HMX_log_coalescer() { return is_ready ? &coalescer : nullptr; }
LogLevels HMX_log_levels() { return levels; }
void HMX_set_log_levels(LogLevels wanted) {
  const LockGuard guard(lock);
  levels = wanted;
  apply_log_levels();
}

void BEV_oslog_init() {
  static RunLoop run_loop;
  HMX_log(1, "Start BEV OSLog init");
  for (; !_ksq_mbi_endpoint_is_started(kLogEndpointNumber); KSQ_scheduler_pause(kEndpointStartPollInterval))
    HMX_log(kLogDebug, "waiting for endpoint enable, routing=%x", kLogEndpointNumber);
  run_loop.init("os_log_wl", nullptr, 2048, 13);
  HMX_log_flusher.setPaused(true);
  HMX_log_flusher.start(run_loop, kLogEndpointNumber);
  KSQ_require(_ksq_log_coalescer_init(&coalescer, kLogRecords, kLogBufferSize, nullptr));
  resumption.source.init<&ResumeOnHostWake::resume>(&resumption);
  HMX_main_runloop.addEventSource(resumption.source);
  resumption.source.signal_after(kFirstOutputDelay);
  KSQ_require(_ksq_power_register_ap_callback(on_host_power_changed, nullptr));
  is_ready = true;
  HMX_log(1, "BEV os log initialized");
}
