// Trace points of the commands about programs, sent to hosts that request them.
#pragma once
#include "neural/engine/reports/rpc_client.h"

enum class CommandTrace : u32 {
  kLoadBegin,
  kLoadEnd,
  kUnloadBegin,
  kUnloadEnd,
  kCreateProcessBegin,
  kCreateProcessEnd,
  kTerminateProcessBegin,
  kTerminateProcessEnd,
  kCallBegin,
  kCallEnd,
  kSetEndpoint,
  kUnsetEndpoint = 12,
  kPackageBegin = 14,
  kPackageEnd,
};

template <typename... Values>
void trace(CommandTrace code, Values... values) {
  CRPCClient::instance->TracePost2Host(kCommandTrace, static_cast<u32>(code), static_cast<u32>(values)...);
}
