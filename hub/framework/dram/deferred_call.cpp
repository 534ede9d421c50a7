#include "hub/framework/dram/deferred_call.h"

#include "hub/framework/dram/event_source.h"

namespace {
struct Call {
  HMX_dram_function function;
  void* context;
};
constinit Call pending{};  // nobody writes it while `source` is busy
constinit _ksq_lock lock;  // of those who want to
constinit DRAMRunLoopEventSource source;

u32 _hmx_dram_call_handler(void*) {
  pending.function(pending.context);
  pending = {};
  return 0;
}
}  // namespace

void _hmx_dram_call_init() { source.init(_hmx_dram_call_handler, nullptr, HMX_main_runloop); }

bool HMX_dram_call_once(HMX_dram_function function, void* context, bool finishes_itself) {
  const LockGuard guard(lock);
  if (pending.function) return false;
  pending = {function, context};
  source.finishes_itself = finishes_itself;
  if (source.request()) return true;
  pending = {};
  return false;
}

void HMX_dram_call_finish() { source.finish(); }
