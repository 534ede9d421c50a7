#include "gpu/reports/host_ring.h"

#include "gpu/startup/threads.h"
#include "kernel/exceptions/context.h"
#include "kernel/host/endpoint.h"
#include "kernel/threads/thread.h"

u32 current_context() {
  if (!KSQ_arch_in_thread_context()) return kInterruptContext;
  const _ksq_thread* const thread = _ksq_thread_get_current_thread_pointer();
  return thread == kpqInterruptThreadHandle ? kInterruptThread : kBackgroundThread;
}

u64 now() { return _ksq_timebase_now() + kpqTimeOffset; }

void publish(GpuRing& ring, u32 write) {
  __atomic_thread_fence(__ATOMIC_SEQ_CST);
  ring.write = write;
  __atomic_thread_fence(__ATOMIC_SEQ_CST);
}

void ring_host() { ignore(KSQ_mbi_endpoint_send_msg(kGpuMessageEndpoint, kGpuRingsChanged, 0)); }
