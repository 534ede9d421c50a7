// The host's part when the firmware restarts the GPU.
#pragma once
#include "gpu/protocol/init_data.h"
#include "host/gpu/driver.h"
#include "host/session.h"

namespace host {

class GpuRecoveries {
 public:
  GpuRecoveries(Session& session, GpuDriver& driver, GpuMapRequests& requests)
      : session_(session), driver_(driver), requests_(requests) {}

  void request();  // all work is given up
  void expect();   // the firmware has told of one

  soc::Time patience = 20 * soc::kMicrosecond;  // what the host needs for its part
  u32 count = 0;                                // finished ones

 private:
  Session& session_;
  GpuDriver& driver_;
  GpuMapRequests& requests_;
};

}  // namespace host
