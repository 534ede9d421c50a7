// Commands that any work can use.
#include "gpu/hardware/gpu.h"
#include "gpu/reports/event_ring.h"
#include "gpu/streams/stream.h"
#include "gpu/work/work.h"

Stream::Next wait_event(Stream& stream) {
  DataMaster& master = stream.data_master;
  const u32 events = stream.word().events, raised = events << stream.instance & kpqIrqPending;
  kpqIrqPending &= ~raised;
  if (raised) {
    master.waiting &= ~(1 << stream.instance);
    return stream.go_on(4);
  }
  master.waiting |= 1 << stream.instance;
  master.instances[stream.instance].awaited = events;
  return Stream::kLeaves;
}

Stream::Next write_register(Stream& stream) {
  const GpuStreamWord word = stream.word();
  const u64 address = kpqGpu.base + word.register_offset;
  if (word.type == KPQSKUCommandTypeRegWrite64) {
    write_register64(address, stream.command<u64>(4));
    return stream.go_on(12);
  }
  write_register32(address, stream.command<u32>(4));
  return stream.go_on(8);
}

Stream::Next write_memory(Stream& stream) {
  const auto address = stream.command<u64>(4);
  if (stream.word().type == KPQSKUCommandTypeMemWrite64) {
    *stream.record(GpuPointer<u64>{address}) = stream.command<u64>(12);
    return stream.go_on(20);
  }
  *stream.record(GpuPointer<u32>{address}) = stream.command<u32>(12);
  return stream.go_on(16);
}

Stream::Next trace(Stream& stream) {
  const auto command = stream.command<GpuTraceCommand>();
  const auto& arguments = command.arguments;
  report(static_cast<GpuEvent>(+stream.word().event), arguments[0], arguments[1], arguments[2], arguments[3]);
  return stream.go_on(sizeof command);
}

Stream::Next retire(Stream& stream) {
  kpqStampRetire(stream.data_master, stream.instance, Retire::kWritesStamp);
  return Stream::kLeaves;
}
