#include "hub/framework/dram/deferred_call.h"

#include "hub/framework/dram/event_source.h"

namespace {
struct Call {
  HMX_dram_function function;
  void* context;
  bool finishes_itself;
};
constinit Call pending{};  // without a function: none
constinit _ksq_lock lock;  // of those who want to
constinit DRAMRunLoopEventSource source;

u32 _hmx_dram_call_handler(void*) {
  pending.function(pending.context);
  if (std::exchange(pending, {}).finishes_itself) source.finish();
  return 0;
}
}  // namespace

void _hmx_dram_call_init() {
  source.finishes_itself = false;  // that is up to each call
  source.init(_hmx_dram_call_handler, nullptr, HMX_main_runloop);
}

bool HMX_dram_call_once(HMX_dram_function function, void* context, bool finishes_itself) {
  const LockGuard guard(lock);
  if (pending.function) return false;
  pending = {function, context, finishes_itself};
  if (source.request()) return true;
  pending = {};
  return false;
}

void HMX_dram_call_finish() { source.finish(); }
