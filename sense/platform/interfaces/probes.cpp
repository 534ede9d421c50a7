#include "sense/platform/interfaces/probes.h"

#include "kernel/trace/pulvo.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/timebase.h"

namespace {
struct {
  bool is_enabled;
  u64 start;
} probes[kPerfProbeCount];

struct [[gnu::packed]] ProbeReport {
  u8 report = kProbe;
  u8 probe;
  u64 elapsed, end;
};
static_assert(sizeof(ProbeReport) == 18);

bool is_probe_enabled(u32 probe) { return probe < kPerfProbeCount && probes[probe].is_enabled; }
}  // namespace

void perf_probe_begin(u32 probe) {
  if (is_probe_enabled(probe)) probes[probe].start = microseconds_now();
}

void perf_probe_end(u32 probe) {
  if (!is_probe_enabled(probe)) return;
  const u64 now = microseconds_now();
  const ProbeReport report{.probe = static_cast<u8>(probe), .elapsed = now - probes[probe].start, .end = now};
  comm_iface_send(kComm, &report, sizeof report, kSendNotification);
}

void trace_log_bytes(const u8* bytes, u32 count) { KSQ_pulvo_trace_buffer_add_bytes({bytes, count}); }

bool perf_probe_enable(u32 probe, bool on) {
  if (probe >= kPerfProbeCount) return false;
  probes[probe].is_enabled = on;
  return true;
}
