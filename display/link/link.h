// Calls between the host's display driver and this firmware, in both directions. They can be nested.
//
//   if (!call_host(driver_calls::may_start)) ...
//
// Calls of the host are handled by display/main/host_calls.cpp.
#pragma once
#include <type_traits>

#include "display/protocol/call.h"
#include "display/protocol/link_message.h"

bool link_start();  // waits for the host to open the link; returns false if there is no endpoint for it

extern bool link_calls_allowed;  // the host's driver is ready; before that, a call stops the image
// Another driver of the host has connected, although the previous one has not called host_calls::stop. Calls fail until
// the new driver starts.
extern bool link_driver_lost;
// Signalled when a driver is lost. Threads that serve calls of the host may sleep on this event without a time limit.
extern const void* link_lost_event;
extern bool link_suspended;  // this core is asleep
extern bool link_resumed;    // the host is awake and has not announced that it will sleep
bool link_accepts_calls();   // whether a call is possible now; otherwise calls wait until the host is awake

enum [[nodiscard]] LinkResult : u32{kLinkOk = 0, kLinkError = 3, kLinkBadArgument = 5, kLinkFull = 6};

// Waits for the answer. Meanwhile, the thread serves calls of the host on the same stream.
LinkResult link_rpc_call(u32 selector, std::span<const u8> input, std::span<u8> output);

template <u32 code, typename Result, typename... Arguments>
Result call_host(Call<code, Result(Arguments...)> call, std::type_identity_t<Arguments>... arguments) {
  // Without an answer, the output consists of zeros.
  return call.invoke([](std::span<const u8> input,
                        std::span<u8> output) { static_cast<void>(link_rpc_call(code, input, output)); },
                     arguments...);
}

// Returns whether this thread waits for the answer to its own call to the host and meanwhile serves a call of the host.
// The host sends the answer only after the served call has ended.
bool link_is_serving_nested_call();

// Copies the display's state to memory that the host can read at any time.
void link_share_state(const link_region::State& state);

// Handles a call of the host. Returns false if the sizes of the records don't match the call.
using LinkCallHandler = bool (*)(std::span<const u8> input, std::span<u8> output);
LinkCallHandler link_rpc_lookup(u32 selector);  // null if the call is unknown
