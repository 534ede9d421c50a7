// Profiler events of the audio service. They belong to the same event class as the events of haptics. The comments list
// the values of each event; "node" is the identifier of the node or chain.
#pragma once
#include "common/io_status.h"
#include "hub/audio/graph/state.h"
#include "hub/framework/profile/profiler.h"

enum class AudioEvent : u32 {
  state_change_failed = 11,     // node, state before, requested state
  output_stalled = 21,          // number of stalls, waiting frames, free frames
  power_requested = 22,         // node, sequence, state before, requested state
  power_request_answered = 23,  // node, sequence, 0, status
  play_requested = 24,          // node, request
  play_request_answered = 25,   // node, request, 0, status
  host_woke = 26,
  amplifier_interrupt = 27,  // node, the amplifier's events
  amplifier_started = 28,
  output_ended = 29,               // node, whether the FIFO is empty, whether playback has ended
  waveforms_selected = 30,         // node, identifiers of the waveforms of both channels
  amplifier_clock_requested = 31,  // node, requesting chain, requested state, status
  wrist_raised = 32,
  wrist_raise_handled = 33,  // node, status
  samples_moved = 34,

  // Each of these operations of the audio processor records two events. At its start: node, 1, maximum size of the
  // register records in bytes (only `processor_firmware_loaded`). At its end: node, 0, status.
  processor_firmware_loaded = 113,
  processor_reset = 114,
  processor_enabled = 117,
};

inline void trace(AudioEvent event, u32 source, u32 first = 0, u32 second = 0, u32 third = 0) {
  constexpr u32 kProfiler = 11, kClass = 5;
  if (Profiler* const profiler = HMX_profiler_get(kProfiler))
    HMX_profile_event11(profiler, kClass, static_cast<u32>(event), source, first, second, third);
}

// Executes a step of a node's hardware. Records one event before the step and one after it, both with the same sequence
// number.
template <typename Step>
IoStatus trace_step(u32 source, u32& sequence, AudioState from, AudioState to, Step step) {
  trace(AudioEvent::power_requested, source, sequence, state_code(from), state_code(to));
  const IoStatus status = step();
  trace(AudioEvent::power_request_answered, source, sequence++, 0, static_cast<u32>(status));
  return status;
}
