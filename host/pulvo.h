// Converts the compact trace of context switches and interrupt masking to a list with absolute times.
#pragma once
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "common/types.h"

namespace host {

struct TraceRecord {
  enum Kind { context_ended, interrupts_masked, interrupts_unmasked, application_data };
  Kind kind;
  u64 time;          // in timebase ticks
  u32 context = 0;   // context_ended: the context that ended
  u64 run_time = 0;  // context_ended: how long it ran, in ticks
  std::string data;  // application_data: often a text
};

// `words` must be in the order in which they were written. Skips the continuation of a record whose start is lost. If a
// ring holds no absolute time, which can happen shortly after it wraps around, times count from its first record.
std::vector<TraceRecord> read_trace(std::span<const u32> words);

// Returns the words of a ring in the order in which they were written.
std::vector<u32> unroll_ring(std::span<const u32> ring, u32 oldest, u32 count);

std::string context_name(u32 context);
std::string to_text(std::span<const TraceRecord> records,
                    const std::function<std::string(u32 context)>& name = context_name);

}  // namespace host
