// The host's side of a recovery, in which the firmware restarts the GPU.
#pragma once
#include "gpu/protocol/init_data.h"
#include "host/gpu/driver.h"
#include "host/session.h"

namespace host {

class GpuRecoveryHandler {
 public:
  GpuRecoveryHandler(Session& session, GpuDriver& driver, GpuMemoryMapRequests& requests)
      : session_(session), driver_(driver), requests_(requests) {}

  void request();  // requests a recovery, which discards all work
  // Answers the next recovery: returns at once, waits until the firmware has set
  // GpuMemoryMapRequests::recovery_pending, and then does the host's part. Call this when a recovery was requested or
  // reported.
  void schedule_answer();

  soc::Time answer_delay = 20 * soc::kMicrosecond;  // how long the host takes to answer, at least
  u32 count = 0;                                    // number of completed recoveries

 private:
  Session& session_;
  GpuDriver& driver_;
  GpuMemoryMapRequests& requests_;
};

}  // namespace host
