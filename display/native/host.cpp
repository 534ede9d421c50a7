#include "display/native/host.h"

#include "kernel/native/stopped.h"

bool link_calls_allowed = false, link_driver_lost = false, link_suspended = false, link_resumed = false;

bool link_accepts_calls() { return link_calls_allowed; }

namespace {
NativeHost* host = nullptr;
}

NativeHost::NativeHost() {
  host = this;
  link_calls_allowed = true;
}
NativeHost::~NativeHost() {
  host = nullptr;
  link_calls_allowed = false;
}

LinkResult NativeHost::serve_call(u32 selector, std::span<const u8> input, std::span<u8> output) {
  const auto answer = answers_.find(selector);
  ++calls_;
  if (answer == answers_.end() || !answer->second(input, output)) throw Stopped("the host has no answer");
  --calls_;
  return kLinkOk;
}

bool link_is_serving_nested_call() { return host && host->has_active_call(); }

LinkResult link_rpc_call(u32 selector, std::span<const u8> input, std::span<u8> output) {
  if (!host) throw Stopped("there is no host");
  return host->serve_call(selector, input, output);
}
