// Trace points of programs, processes and calls, sent to hosts that request them.
#pragma once
#include "neural/engine/reports/rpc_client.h"

enum class ProgramTraceEvent : u32 {
  kManagerCreated = 16,
  kManagerDestroyed,
  kCreateProcessBegin,
  kCreateProcessEnd,
  kTerminateProcessBegin,
  kTerminateProcessEnd,
  kLoadBegin,
  kLoadEnd,
  kUnloadBegin,
  kUnloadEnd,
  kRunBegin,
  kRunEnd,
  kManagerRunBegin,
  kManagerRunEnd,
  kCallbackBegin,
  kCallbackEnd,
  kProgramCreated = 48,
  kProgramDestroyed,
};

template <typename... Values>
void trace(ProgramTraceEvent code, Values... values) {
  if (CRPCClient::instance)
    CRPCClient::instance->TracePost2Host(kProgramTrace, static_cast<u32>(code), static_cast<u32>(values)...);
}
