#include "kernel/core/context.h"
#include "kernel/threads/thread.h"
#include "neural/framework/objects/logger.h"

// Only this thread stops: the others must still report the failure to the host.
void zqm_assertion_failed(const char* file, std::size_t line, const char* condition) {
  constexpr s64 kSecond = 1'000'000;
  CLogger::Assert("ASSERT: ", file, line, "%s\n", condition);
  for (;;)
    if (KSQ_arch_in_thread_context()) KSQ_scheduler_pause(kSecond);
}
