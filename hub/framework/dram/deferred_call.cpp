#include "hub/framework/dram/deferred_call.h"

#include "hub/framework/dram/event_source.h"

namespace {
struct PendingCall {
  HMX_dram_function function;
  void* context;
  bool finishes_itself;
};
constinit _ksq_lock pending_lock;  // protects the waiting call
constinit PendingCall pending{};   // without a function: no call is waiting
constinit DRAMRunLoopEventSource source;

PendingCall pop_pending_call() {
  const LockGuard guard(pending_lock);
  return std::exchange(pending, {});
}

u32 _hmx_dram_call_handler(void*) {
  const PendingCall call = pop_pending_call();
  call.function(call.context);
  if (call.finishes_itself) source.finish();
  return 0;
}

// Returns whether a call still waits for the DRAM. Cancels the call if it was requested with `finishes_itself` = false.
// The request for the DRAM cannot be withdrawn, so an empty call takes its place and ends the request.
bool cancel_pending_call() {
  const LockGuard guard(pending_lock);
  if (!pending.function) return false;
  if (!pending.finishes_itself) pending = {[](void*) {}, nullptr, true};
  return true;
}
}  // namespace

void _hmx_dram_call_init() {
  // The source must not finish a request as soon as the handler returns, because some calls continue until
  // HMX_dram_call_finish(). For all other calls, the handler finishes the request.
  source.finishes_itself = false;
  source.init(_hmx_dram_call_handler, nullptr, HMX_main_runloop);
}

bool HMX_dram_call_once(HMX_dram_function function, void* context, bool finishes_itself) {
  const LockGuard guard(pending_lock);
  if (pending.function) return false;
  pending = {function, context, finishes_itself};
  if (source.request()) return true;
  pending = {};
  return false;
}

void HMX_dram_call_finish() {
  if (!cancel_pending_call()) source.finish();
}
