// Calls between the host's display driver and this firmware, in both directions and nested.
//
//   if (!call_host(driver_calls::may_start)) ...
//
// Calls of the host are answered by display/main/host_calls.cpp.
#pragma once
#include <type_traits>

#include "display/protocol/call.h"
#include "display/protocol/link_message.h"

bool link_start();  // speaks to the host, which opens the link when it likes; false: there is no endpoint for it

extern bool link_calls_allowed;  // the host's driver is there; until then a call stops the image
extern bool link_suspended;      // this core sleeps
extern bool link_resumed;        // the host is awake, and has not said since then that it goes to sleep
bool link_takes_calls();         // now; others wait until the host is awake

enum [[nodiscard]] LinkResult : u32{kLinkOk = 0, kLinkError = 3, kLinkBadArgument = 5, kLinkFull = 6};

// Waits for the answer. What the host calls meanwhile on the same stream is served by the waiting thread.
LinkResult link_rpc_call(u32 selector, std::span<const u8> input, std::span<u8> output);

template <u32 code, typename Result, typename... Arguments>
Result call_host(Call<code, Result(Arguments...)> call, std::type_identity_t<Arguments>... arguments) {
  return call.make(
      [](std::span<const u8> input, std::span<u8> output) {  // without an answer the output is all zeros
        static_cast<void>(link_rpc_call(code, input, output));
      },
      arguments...);
}

// Whether the caller serves the host inside a call of the firmware's, which ends only afterwards.
bool link_is_called_back();

void link_share_state(const link_region::State& state);  // with the host, which reads it at any time

// What answers a call of the host; false if the records have other sizes than the call's.
using LinkStub = bool (*)(std::span<const u8> input, std::span<u8> output);
LinkStub link_rpc_lookup(u32 selector);  // null: there is no such call
