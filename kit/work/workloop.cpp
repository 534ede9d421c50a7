#include "kit/work/workloop.h"

#include <cstdio>

#include "kit/log.h"
#include "kit/work/event_source.h"

ZLKWorkloop::ZLKWorkloop(const char* name, u64 stack_size, u32 priority) {
  const KSQ_status status =
      KSQ_workloop_create(this, name ? name : "ZLKWorkloop", nullptr, stack_size, priority);
  if (status == KSQ_ST_OK) return;
  char details[32];
  std::snprintf(details, sizeof details, "KSQ_workloop_init:%x", +status);
  zlk_assertion_failed(__FILE__, __LINE__, "status == KSQ_ST_OK", details);
}

IoStatus ZLKWorkloop::addEventSource(Ref<ZLKEventSourceBase> source) {
  source->retain();
  return io_status(_ksq_workloop_add_event_source(this, source->getKernelEventSource()));
}

void ZLKWorkloop::removeEventSource(ZLKEventSourceBase& source) {
  _ksq_workloop_remove_event_source(this, source.getKernelEventSource());
  source.release();
}

void ZLKWorkloop::removeEventSource(ZLKEventSourceBase& source, ZLKWorkloop& caller) {
  constexpr u64 kUntilNextLook = 1000;
  source.disable();
  while (KSQ_lock_owner(&gate)) ignore(caller.sleep(&source, kUntilNextLook));
  removeEventSource(source);
}

IoStatus ZLKWorkloop::sleep(const void* event, u64 timeout) {
  return io_status(timeout ? _ksq_workloop_sleep_timeout(this, event, timeout)
                           : _ksq_workloop_sleep(this, event));
}
