// What happens on the way to the baseband, for the host that wants to know. Each layer is a class of events of the profiler,
// and some events have bytes, in records of their own.
#pragma once
#include "common/bytes.h"
#include "hub/framework/profile/profiler.h"

enum class BasebandLinkEvent : u32 {
  handles = 1,      // state, event, what is awaited, retries left
  has_handled = 2,  // the same afterwards
  frame_received = 3,
  frame_refused = 4,
  wake_command = 5,    // bytes: the frame
  sleep_command = 6,   // the same
  command_queued = 6,  // which
  packet_started = 8,  // bytes: the frame
  packet_queued = 14,  // the same
  starts = 30,
  transmits = 31,  // status
  finishes = 32,   // status
};
enum class BasebandStreamEvent : u32 {
  received = 9,  // bytes
  transmitted = 10,
  statistics = 50,  // 1 of the transmitter, 2 of the receiver; three counters, which no UART here has
  receiver = 60,    // whether a thread does it, on
  transmitter = 61,
  power = 62,
  transmitter_stops = 63,  // state of the UART's power
};
enum class BasebandPacketEvent : u32 {
  received = 3,    // type; bytes: the frame
  failed = 4,      // the same
  diagnostic = 4,  // the first two bytes of what the baseband tells
  diagnostic_frame = 11,
  sent = 40,
  probe = 41,       // type, sequence number
  host_sends = 42,  // whether the link is quiesced
};

constexpr u32 baseband_trace_class(BasebandLinkEvent) { return 1; }
constexpr u32 baseband_trace_class(BasebandStreamEvent) { return 3; }
constexpr u32 baseband_trace_class(BasebandPacketEvent) { return 5; }
constexpr u32 kBasebandProfiler = 6, kBasebandWire = 0;  // there is one

template <typename Event>
void trace(Event event, u32 first = 0, u32 second = 0, u32 third = 0, u32 fourth = 0) {
  if (Profiler* const profiler = HMX_profiler_get(kBasebandProfiler))
    HMX_profile_event6(profiler, kBasebandWire, baseband_trace_class(event), static_cast<u32>(event), first,
                       second, third, fourth);
}
template <typename Event>
void trace_bytes(Event event, Bytes data) {
  if (Profiler* const profiler = HMX_profiler_get(kBasebandProfiler))
    HMX_profile_data6(profiler, kBasebandWire, baseband_trace_class(event), static_cast<u32>(event),
                      data.data(), static_cast<u32>(data.size()));
}
