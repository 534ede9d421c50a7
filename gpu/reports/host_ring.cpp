#include "gpu/reports/host_ring.h"

#include <initializer_list>

#include "gpu/threads/events.h"
#include "kernel/core/context.h"
#include "kernel/core/interrupts.h"
#include "kernel/host/endpoint.h"
#include "kernel/memory/order.h"
#include "kernel/scheduler/lock.h"
#include "kernel/threads/thread.h"

namespace {
_ksq_lock kpqEventLock;
}  // namespace

u32 current_log_source() {
  if (!KSQ_arch_in_thread_context()) return kGpuInterruptContext;
  const _ksq_thread* const thread = _ksq_thread_get_current_thread_pointer();
  for (const u32 context : {kInterruptThread, kSamplerThread, kPowerThread, kRecoveryThread})
    if (thread == kpqThreads[context]) return context;
  return kBackgroundThread;
}

RingWriteLock::RingWriteLock() : is_masked_(!KSQ_are_interrupts_enabled()) {
  is_held_ = is_masked_ ? kpqEventLock.word == 0 : KSQ_lock_lock(&kpqEventLock) == KSQ_ST_OK;
}
RingWriteLock::~RingWriteLock() {
  if (is_held_ && !is_masked_) ignore(KSQ_lock_unlock(&kpqEventLock));
}

u64 now() { return _ksq_timebase_now() + kpqTimeOffset; }

void publish(GpuRing& ring, u32 write) {
  memory_barrier();
  ring.write = write;
  memory_barrier();
}

// Ignores a full outbox: it contains earlier notifications. When the host reads them, it also finds the new entries.
void notify_host() { ignore(KSQ_mbi_endpoint_send_msg(kGpuMessageEndpointId, kGpuRingsChanged, 0)); }
