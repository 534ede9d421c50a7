// A function call that is executed later, when the owner runs it. Requesting the call again only changes its argument.
#pragma once
#include "common/types.h"

struct HMXPendingCall {
  void (*function)(void* context, u32 argument);
  void* context;
  bool is_pending = false;
  u32 argument = 0;
};

// Executes the call if it was requested, and returns whether it was. A call that the function itself requests is
// dropped.
inline bool HMX_pending_call_run(HMXPendingCall& call) {
  if (!call.is_pending) return false;
  call.function(call.context, call.argument);
  call.is_pending = false;
  return true;
}
