#include <span>

#include "kernel/assert.h"
#include "kernel/image/link.h"
#include "kernel/threads/thread.h"

void _ksq_scheduler_init() {
  const std::span declared(reinterpret_cast<const _ksq_static_thread*>(__ksq_threads_start),
                           reinterpret_cast<const _ksq_static_thread*>(__ksq_threads_end));
  for (const auto& [name, entry, argument, stack_base, stack_size, priority] : declared) {
    const _ksq_thread* const thread =
        KSQ_thread_create(name, entry, argument, stack_base, stack_size, priority);
    KSQ_CHECK(thread != KSQ_THREAD_NONE, "thread != KSQ_THREAD_NONE");
  }
}
