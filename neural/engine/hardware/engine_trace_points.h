// Trace points of the execution loop, sent to hosts that request them.
#pragma once
#include "neural/engine/reports/rpc_client.h"

enum class EngineTrace : u32 {
  kRequestReceived,
  kHardwareEventHandled,
  kRequestBegin,
  kRequestEnd,
  kAbortBegin,
  kAbortEnd
};

template <typename... Values>
void trace_point(EngineTrace code, Values... values) {
  if (CRPCClient::instance)
    CRPCClient::instance->TracePost2Host(kProgramTrace, static_cast<u32>(code), values...);
}
