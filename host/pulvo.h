// The compact trace of context switches and masked interrupts as a list with absolute times.
#pragma once
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "common/types.h"

namespace host {

struct TraceRecord {
  enum Kind { left_context, masked_interrupts, unmasked_interrupts, application_data };
  Kind kind;
  u64 time;          // ticks
  u32 context = 0;   // left_context: the one that ended
  u64 ran = 0;       // left_context: for so many ticks
  std::string data;  // application_data: often a text
};

// `words` in the order they were written. The words of a record whose start is lost are passed over. A ring without
// any absolute time in it, which a few words behind its end can happen, gives times since its first record.
std::vector<TraceRecord> read_trace(std::span<const u32> words);

// The words of a ring in the order they were written.
std::vector<u32> unroll(std::span<const u32> ring, u32 oldest, u32 count);

std::string context_name(u32 context);
std::string to_text(std::span<const TraceRecord> records,
                    const std::function<std::string(u32 context)>& name = context_name);

}  // namespace host
