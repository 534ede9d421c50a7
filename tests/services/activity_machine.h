// Runs the image tests/services/activity on a chip and reads its trace.
#pragma once
#include <algorithm>

#include "host/pulvo.h"
#include "host/session.h"
#include "tests/services/activity.h"

constexpr u64 ticks(soc::Time time) { return time * 24 / 1'000; }

struct Interval {  // in ticks
  u64 start, end;
  u32 context;
};

struct ActivityMachine {
  // Returns the whole trace since the start of the image.
  std::vector<host::TraceRecord> trace() const {
    const auto memory = session.variable("trace_words", 4 * kTraceWords);
    std::vector<u32> words;
    for (u64 i = 0; i < kTraceWords && memory.at<u32>(4 * i); ++i) words.push_back(memory.at<u32>(4 * i));
    return host::read_trace(words);
  }

  soc::Chip chip;
  host::Session session{"tests/services/activity", chip};
};

inline std::vector<Interval> contexts(const std::vector<host::TraceRecord>& trace) {
  std::vector<Interval> intervals;
  for (const auto& record : trace)
    if (record.kind == host::TraceRecord::context_ended)
      intervals.push_back({record.time - record.run_time, record.time, record.context});
  return intervals;
}
