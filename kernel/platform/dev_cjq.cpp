#include "common/fields.h"
#include "kernel/core/context.h"
#include "kernel/exceptions/exception.h"
#include "kernel/host/management.h"
#include "kernel/platform/dev_cjq_v2.h"

namespace {
union ErrorStatus {  // the core's register for bus errors
  u64 word = 0;
  Bit64<2> bus_error;
  Bit64<4> fatal;
};
constexpr u32 kSErrorClass = 0x2F;
}  // namespace

// Ignores asynchronous bus errors that are not fatal, unless the host has enabled debugging.
u32 _ksq_cjq_serror_filter(_ksq_thread_context* frame, u32) {
  if (frame->syndrome >> 26 != kSErrorClass) return KSQ_EXCEPTION_NOT_MINE;
  ErrorStatus status{KSQ_READ_REGISTER(s3_3_c15_c8_0)};
  u32 host_options = 0;
  _ksq_mgmt_get_host_options(&host_options);
  if (!status.bus_error || status.fatal || host_options & kHostOptionDebugBit) return KSQ_EXCEPTION_NOT_MINE;
  status.bus_error = 0;
  KSQ_WRITE_REGISTER(s3_3_c15_c8_0, status.word);
  return KSQ_EXCEPTION_RETRY;
}
