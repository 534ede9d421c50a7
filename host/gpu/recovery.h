// The host's side of a recovery, in which the firmware restarts the GPU.
#pragma once
#include "gpu/protocol/init_data.h"
#include "host/gpu/driver.h"
#include "host/session.h"

namespace host {

class GpuRecoveries {
 public:
  GpuRecoveries(Session& session, GpuDriver& driver, GpuMapRequests& requests)
      : session_(session), driver_(driver), requests_(requests) {}

  void request();  // requests a recovery, which discards all work
  void expect();   // answers a recovery that the firmware has announced

  soc::Time timeout = 20 * soc::kMicrosecond;  // how long the host takes to answer
  u32 count = 0;                               // number of completed recoveries

 private:
  Session& session_;
  GpuDriver& driver_;
  GpuMapRequests& requests_;
};

}  // namespace host
