// Profiler events of the link to the baseband. Each layer has its own event class; some events have raw bytes in
// records of their own. The comments list the values of each event.
#pragma once
#include "common/bytes.h"
#include "hub/framework/profile/profiler.h"

enum class BasebandLinkEvent : u32 {
  event_received = 1,  // state, event, awaited events, remaining retries
  event_handled = 2,   // the same values as `event_received`, after the event was handled
  frame_received = 3,
  frame_rejected = 4,
  wake_command = 5,    // raw bytes: the frame
  sleep_command = 6,   // raw bytes: the frame
  command_queued = 6,  // the link command
  packet_started = 8,  // raw bytes: the frame
  packet_queued = 14,  // raw bytes: the frame
  packet_transmission_started = 30,
  transmission_continued = 31,  // status of the previous step
  packet_finished = 32,         // status of the packet
};
enum class BasebandStreamEvent : u32 {
  received = 9,  // raw bytes
  transmitted = 10,
  statistics = 50,  // 1: transmitter, 2: receiver; then three counters, always 0 for these UARTs
  // The receiver, the transmitter or the UART's power is switched. Values: 1 in a thread or 0 in an interrupt handler,
  // then 1 for on or 0 for off.
  receiver_switched_on_or_off = 60,
  transmitter_switched_on_or_off = 61,
  power = 62,
  transmitter_stopped = 63,  // power state of the UART before the stop
};
enum class BasebandPacketEvent : u32 {
  received = 3,           // type; raw bytes: the frame
  failed = 4,             // type; raw bytes: the frame
  diagnostic_packet = 4,  // first two bytes of the payload; unlike `failed`, followed by `diagnostic_frame`
  diagnostic_frame = 11,  // raw bytes: the frame
  sent = 40,
  probe = 41,                 // type, sequence number
  host_packet_received = 42,  // for each packet of the host: 1 if it is refused because the link is quiesced
};

constexpr u32 baseband_trace_class(BasebandLinkEvent) { return 1; }
constexpr u32 baseband_trace_class(BasebandStreamEvent) { return 3; }
constexpr u32 baseband_trace_class(BasebandPacketEvent) { return 5; }
constexpr u32 kBasebandProfilerIndex = 6,
              kBasebandLinkNumber = 0;  // `kBasebandLinkNumber`: number of the only link

template <typename Event>
void trace(Event event, u32 first = 0, u32 second = 0, u32 third = 0, u32 fourth = 0) {
  if (Profiler* const profiler = HMX_profiler_get(kBasebandProfilerIndex))
    HMX_profile_event6(profiler, kBasebandLinkNumber, baseband_trace_class(event), static_cast<u32>(event),
                       first, second, third, fourth);
}
template <typename Event>
void trace_bytes(Event event, Bytes data) {
  if (Profiler* const profiler = HMX_profiler_get(kBasebandProfilerIndex))
    HMX_profile_data6(profiler, kBasebandLinkNumber, baseband_trace_class(event), static_cast<u32>(event),
                      data.data(), static_cast<u32>(data.size()));
}
