#include "kit/work/workloop.h"

#include "kit/log.h"
#include "kit/work/event_source.h"

Ref<ZLKWorkloop> ZLKWorkloop::create(const char* name, u64 stack_size, u32 priority) {
  auto* const kernel_workloop = new KSQ_workloop;
  const KSQ_status status =
      KSQ_workloop_create(kernel_workloop, name ? name : "ZLKWorkloop", nullptr, stack_size, priority);
  ZLK_ASSERT(status == KSQ_ST_OK, "status == KSQ_ST_OK", "KSQ_workloop_init");
  auto workloop = make<ZLKWorkloop>(*kernel_workloop);
  workloop->is_own_ = true;
  return workloop;
}

ZLKWorkloop::~ZLKWorkloop() {
  if (!is_own_) return;
  _ksq_workloop_destroy(&workloop_);
  delete &workloop_;
}

IoStatus ZLKWorkloop::addEventSource(Ref<ZLKEventSourceBase> source) {
  source->retain();
  return io_status(_ksq_workloop_add_event_source(&workloop_, source->getKernelEventSource()));
}

void ZLKWorkloop::removeEventSource(ZLKEventSourceBase& source) {
  _ksq_workloop_remove_event_source(&workloop_, source.getKernelEventSource());
  source.release();
}

IoStatus ZLKWorkloop::sleep(const void* event, u64 timeout) {
  return io_status(timeout ? _ksq_workloop_sleep_timeout(&workloop_, event, timeout)
                           : _ksq_workloop_sleep(&workloop_, event));
}
