// A call that waits for the right moment. Whoever asks for it again meanwhile only changes its argument.
#pragma once
#include "common/types.h"

struct HMXPendingCall {
  void (*function)(void* context, u32 argument);
  void* context;
  bool is_pending = false;
  u32 argument = 0;
};

// Whether there was one. What the function asks for itself is dropped.
inline bool HMX_pending_call_run(HMXPendingCall& call) {
  if (!call.is_pending) return false;
  call.function(call.context, call.argument);
  call.is_pending = false;
  return true;
}
