// Lets services add numbered events to the kernel's trace, which also contains the thread switches.
#pragma once
#include <algorithm>
#include <array>

#include "common/fields.h"

union TraceEventCode {
  u32 word = 0;
  Field32<14, 19> subclass;
  Field32<20, 25> event_class;
};

// A trace event with its arguments.
struct [[gnu::packed]] TraceEvent {
  static constexpr u32 kMaxArguments = 8;

  u32 event, sequence;
  u64 time;  // in ticks
  u32 count;
  u32 arguments[kMaxArguments];
};

// The events that are selected for the trace: a word for each class, with a bit for each subclass modulo 32.
extern std::array<u32, 64> HMX_trace_wanted;

void HMX_trace_write_event(TraceEventCode code, TraceEvent& event);

// Writes an event to the trace. Only events of level 7 are traced; others are ignored. Time 0 means the current time.
template <typename... Arguments>
void HMX_trace_event_filtered(u32 level, u32 code, u64 time, u32 count, Arguments... arguments) {
  constexpr u32 kLevel = 7, kGiven = sizeof...(arguments);
  static_assert(kGiven <= TraceEvent::kMaxArguments);
  if (level != kLevel) return;
  TraceEvent event{.event = 0,
                   .sequence = 0,
                   .time = time,
                   .count = std::min(count, kGiven),
                   .arguments = {static_cast<u32>(arguments)...}};
  HMX_trace_write_event({code}, event);
}
