// Trace points of the commands about programs, sent to hosts that request them.
#pragma once
#include "neural/engine/reports/rpc_client.h"

enum class CommandTrace : u32 {
  kLoadBegins,
  kLoadEnds,
  kUnloadBegins,
  kUnloadEnds,
  kCreateProcessBegins,
  kCreateProcessEnds,
  kTerminateBegins,
  kTerminateEnds,
  kCallBegins,
  kCallEnds,
  kSetEndpoint,
  kUnsetEndpoint = 12,
  kPackageBegins = 14,
  kPackageEnds,
};

template <typename... Values>
void trace(CommandTrace code, Values... values) {
  CRPCClient::instance->TracePost2Host(kCommandTrace, static_cast<u32>(code), static_cast<u32>(values)...);
}
