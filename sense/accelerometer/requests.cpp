// The clients' requests for the stream of samples.
#include "kernel/scheduler/lock.h"
#include "sense/accelerometer/accelerometer.h"
#include "sense/accelerometer/reports.h"
#include "sense/accelerometer/stream.h"

namespace {
_ksq_lock request_lock;  // protects the requests
u32 requesters;          // a bit for each client
u32 period;              // period of the samples in microseconds; 0: the stream is off
u8 latest_latency;
}  // namespace

void accel_svc_request_start(u8 client, u32 requested_period, u8 option) {
  if (option == 3 || option > 4) return;
  const LockGuard guard(request_lock);
  if (requested_period) {
    requesters |= 1u << client;
    if (!period) {
      period = requested_period;
      latest_latency = option;
      accel_svc_config(period, latest_latency);
    }
  }
  accel_send_client_report(0x46, requesters);
}

bool accel_svc_is_on() { return period != 0; }
u8 accel_svc_latency() { return latest_latency; }

void accel_svc_request_stop(u8 client) {
  const LockGuard guard(request_lock);
  requesters &= ~(1u << client);
  if (period && !requesters) {
    period = 0;
    accel_svc_config(0, 0);
  }
  accel_send_client_report(0x46, requesters);
}
