// Describes GPU work for the firmware: the parts that all kinds of work share.
#pragma once
#include <cstring>

#include "gpu/protocol/streams.h"
#include "host/gpu/queue.h"

namespace host {

// The parameters that a work item gets from its queue.
struct WorkParameters {
  GpuCompletion completion;
  SharedRecord<GpuChannelContext> context;
  SharedMemoryPool& pool;
  GpuPointer<u64> usage;  // counts the GPU's busy time
  GpuPointer<GpuTimeRange> times;
};

inline GpuTimestampCommand timestamp_command(const WorkParameters& parameters, bool is_start) {
  GpuStreamWord word;
  word.type = KPQSKUCommandTypeTimestamp;
  word.is_start = is_start;
  return {.word = word.word,
          .usage_counter = parameters.usage,
          .range = parameters.times,
          .context = parameters.context,
          .identifier = parameters.completion.tag};
}

inline GpuPointer<GpuWorkTarget> target_of(const GpuWork& work) {
  return work.target ? GpuPointer<GpuWorkTarget>{work.target->record.address} : GpuPointer<GpuWorkTarget>{};
}

inline u32 command_word(KPQSKUCommandType type) {  // for commands without operands
  GpuStreamWord word;
  word.type = type;
  return word.word;
}

// The commands of a work item: store the start time, start or resume the work, wait until it ends or is stopped, store
// the end time, end the work, and write its stamp.
template <typename Start, typename End>
struct [[gnu::packed]] WorkStream {
  GpuTimestampCommand begins;
  Start start;
  u32 wait;
  GpuTimestampCommand ends;
  End end;
  u32 retire;
};

// Fills the fields that the start and end commands of all kinds of work share.
template <typename Start, typename End>
WorkStream<Start, End> make_stream(const WorkParameters& parameters, Start start, u32 interrupts, End end) {
  using Stream = WorkStream<Start, End>;
  const GpuCompletion& completion = parameters.completion;
  start.context = parameters.context;
  start.identifier = end.identifier = completion.tag;
  end.stamp_word = completion.stamp_word;
  end.stamp = completion.stamp;
  end.resume = -static_cast<s32>(offsetof(Stream, end));
  return {.begins = timestamp_command(parameters, true),
          .start = start,
          .wait = command_word(KPQSKUCommandTypeWaitEvent) | interrupts << 6,
          .ends = timestamp_command(parameters, false),
          .end = end,
          .retire = command_word(KPQSKUCommandTypeRetire)};
}

// Sets the stream of a work item: its own commands first, then the common ones.
template <typename Record, typename Stream>
void set_stream(Record& record, const GpuWork& work, const WorkParameters& parameters,
                SharedRecord<Stream> stream) {
  record.stream = {stream.address};
  record.stream_size = sizeof(Stream);
  const u64 size = work.program.size() * sizeof(u32);
  if (!size) return;
  const SharedRecord<u8> longer = parameters.pool.add<u8>(size + sizeof(Stream));
  std::memcpy(longer.record, work.program.data(), size);
  std::memcpy(longer.record + size, stream.record, sizeof(Stream));
  record.stream = longer;
  record.stream_size = static_cast<u32>(size + sizeof(Stream));
}

// Returns the value that a start command sets for a register.
template <typename Value, u64 count>
Value& value_for(u32 offset, const u32 (&registers)[count], Value (&values)[count]) {
  for (u64 i = 0; i < count; ++i)
    if (registers[i] == offset) return values[i];
  throw std::invalid_argument("no start command sets the register at offset " + std::to_string(offset));
}

}  // namespace host
