// Stream commands that are independent of the kind of work.
#include "gpu/reports/event_ring.h"
#include "gpu/scheduling/retire.h"
#include "gpu/streams/operands.h"
#include "gpu/threads/events.h"

Stream::Action wait_event(Stream& stream) {
  DataMaster& master = stream.data_master;
  const u32 events = stream.word().events;
  const u32 raised = events << stream.instance & kpqIrqPending;
  kpqIrqPending &= ~raised;
  if (raised) {
    master.waiting &= ~(1 << stream.instance);
    return stream.advance();
  }
  return stream.repeat_after_interrupts(events);
}

// Wakes a thread for each bit of `posted`. With `to_interrupt_thread`, the bits are events of the interrupt thread.
// Otherwise, bits 0 to 2 make the background thread look for work of the data masters, and bit 5 takes a sample of the
// counters.
Stream::Action post_event(Stream& stream) {
  constexpr u32 kSamplerBit = 1 << 5;
  const GpuStreamWord word = stream.word();
  const u32 posted = word.posted;
  if (word.to_interrupt_thread) {
    if (const u32 events = posted & (kVertexMemoryNeeded | kRunWork)) kpqPostEvent(kpqInterrupt, events);
  } else {
    if (const u32 kicks = posted & kCheckAllDataMasters) kpqPostEvent(kpqBackground, kicks);
    if (posted & kSamplerBit) kpqPostEvent(kpqSampler, kTakeSample);
  }
  return stream.advance();
}

Stream::Action set_skip_condition(Stream& stream) {
  const GpuStreamWord word = stream.word();
  kpqStreamRegisters.condition = (kpqStreamRegisters.values[word.tested & 1] != 0) == word.is_not_zero;
  return stream.advance();
}

Stream::Action execute_alu_operation(Stream& stream) {
  enum Operation { kAnd, kOr, kXor, kShiftRight, kShiftLeft };
  const GpuStreamWord word = stream.word();
  const Operand second(stream, word.second, sizeof word, sizeof(u64));
  const u64 a = kpqStreamRegisters.values[word.first & 1], b = second.value;
  u64& result = kpqStreamRegisters.values[word.destination];
  switch (word.operation) {
    case kAnd: result = a & b; break;
    case kOr: result = a | b; break;
    case kXor: result = a ^ b; break;
    case kShiftRight: result = a >> b % 64; break;
    case kShiftLeft: result = a << b % 64; break;
  }
  return stream.advance(second.end);
}

Stream::Action add_immediate(Stream& stream) {
  const GpuStreamWord word = stream.word();
  kpqStreamRegisters.values[word.destination] = kpqStreamRegisters.values[word.source & 1] + word.addend;
  return stream.advance();
}

Stream::Action branch(Stream& stream) {
  const GpuStreamWord word = stream.word();
  if (word.is_conditional && !kpqStreamRegisters.condition) return stream.advance();
  const s32 distance = static_cast<s32>(word.word) >> 8;  // the word's `distance` field, sign-extended
  // A loop may wait for the GPU, which does not respond during a recovery. Like all other waits, the loop therefore
  // ends.
  const bool repeats = distance <= 0;
  if (repeats && kpqRecoveryFlag) return stream.advance();
  return stream.advance(distance);
}

Stream::Action trace(Stream& stream) {
  const auto command = stream.command<GpuTraceCommand>();
  const auto& arguments = command.arguments;
  const u32 code = stream.word().event;
  if (kpqSettings.event_classes >> (code >> 8) % 32 & 1)
    kpqEventRingPost(code, 0, arguments[0], arguments[1], arguments[2], arguments[3]);
  return stream.advance(sizeof command);
}

Stream::Action retire_work(Stream& stream) {
  if (stream.word().ends_pass) {
    stream.data_master.has_ended_pass = true;
    kpqRunWork();
  }
  stream.advance();  // before kpqStampRetire(), which sets the stream back if the work restarts
  kpqStampRetire(stream.data_master, stream.instance, RetireMode::kWriteStamp);
  return Stream::kReturn;
}
