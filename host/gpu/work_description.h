// What descriptions of all kinds of work have in common.
#pragma once
#include <cstring>

#include "gpu/protocol/streams.h"
#include "host/gpu/queue.h"

namespace host {

// Where work stands.
struct WorkPlace {
  GpuCompletion completion;
  Placed<GpuChannelContext> context;
  SharedPool& pool;
  GpuPointer<u64> usage;  // counts how busy the GPU was
  GpuPointer<GpuTimeRange> times;
};

inline GpuTimestampCommand take_times(const WorkPlace& place, bool is_start) {
  GpuStreamWord word;
  word.type = KPQSKUCommandTypeTimestamp;
  word.is_start = is_start;
  return {.word = word.word,
          .usage_counter = place.usage,
          .range = place.times,
          .context = place.context,
          .identifier = place.completion.tag};
}

inline GpuPointer<GpuTarget> target_of(const GpuWork& work) {
  return work.target ? GpuPointer<GpuTarget>{work.target->record.address} : GpuPointer<GpuTarget>{};
}

inline u32 stream_word(KPQSKUCommandType type) {  // without operands
  GpuStreamWord word;
  word.type = type;
  return word.word;
}
inline u32 wait_for(u32 interrupts) { return stream_word(KPQSKUCommandTypeWaitEvent) | interrupts << 6; }

// The commands that the work brings itself, then the usual ones.
template <typename Record, typename Stream>
void set_stream(Record& record, const GpuWork& work, const WorkPlace& place, Placed<Stream> stream) {
  record.stream = {stream.address};
  record.stream_size = sizeof(Stream);
  const u64 size = work.program.size() * sizeof(u32);
  if (!size) return;
  const Placed<u8> longer = place.pool.add<u8>(size + sizeof(Stream));
  std::memcpy(longer.record, work.program.data(), size);
  std::memcpy(longer.record + size, stream.record, sizeof(Stream));
  record.stream = longer;
  record.stream_size = static_cast<u32>(size + sizeof(Stream));
}

// The value for a register, among those that a start command brings.
template <typename Value, u64 count>
Value& value_for(u32 offset, const u32 (&registers)[count], Value (&values)[count]) {
  for (u64 i = 0; i < count; ++i)
    if (registers[i] == offset) return values[i];
  throw std::invalid_argument("no start command brings this register");
}

}  // namespace host
