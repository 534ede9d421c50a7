// The commands that start and end vertex work.
#include "gpu/buffers/parameter_buffer.h"
#include "gpu/data_masters/geometry.h"
#include "gpu/data_masters/start.h"
#include "gpu/data_masters/vertex/registers.h"
#include "gpu/reports/event_ring.h"

namespace {
void begin_geometry(GpuGeometryState& geometry) {
  write(kpqGpu, VertexRestoreAddress{geometry.value_145f8 & ~kIgnoredAddressBits});
  write(kpqGpu, WordRegister<0x14560, u64>{geometry.value_14560 & ~kIgnoredAddressBits});
  write(kpqGpu, WordRegister<0x14500>{7});
  geometry.pages = 0;
}

void restore_stopped_work(const GpuGeometryState& geometry, const GpuStoredVertexWork& stored) {
  load_geometry(geometry, kVertex);
  write(kpqGpu, VertexRestoreAddress{geometry.value_145f8 & ~kIgnoredAddressBits});
  write_release(kpqGpu, VertexRestoreRequest{1});
  poll([] { return !(read<VertexRestoreRequest>(kpqGpu).word & 1); });
  write(kpqGpu, WordRegister<0x173E0, u64>{stored.value_173e0});
  write(kpqGpu, WordRegister<0x17360, u64>{stored.value_17360});
  write(kpqGpu, WordRegister<0x172E0, u64>{stored.value_172e0});
  write(kpqGpu, WordRegister<0x14C38, u64>{stored.value_14c38});
  write(kpqGpu, WordRegister<0x14C30, u64>{stored.value_14c30});
  write(kpqGpu, WordRegister<0x14C20, u64>{stored.value_14c20 & ~u64{3}});
  modify<VertexWorkBegin>(kpqGpu, [](VertexWorkBegin& begin) { begin.clears = 0; });
}

void save_stopped_work(GpuStoredVertexWork& stored) {
  write(kpqGpu, VertexSaveRequest{1});
  poll([] { return !(read<VertexSaveRequest>(kpqGpu).word & 1); });
  stored.value_173e0 = read<WordRegister<0x173E0, u64>>(kpqGpu).word;
  stored.value_17360 = read<WordRegister<0x17360, u64>>(kpqGpu).word;
  stored.value_172e0 = read<WordRegister<0x172E0, u64>>(kpqGpu).word;
  stored.value_14c38 = read<WordRegister<0x14C38, u64>>(kpqGpu).word;
  stored.value_14c30 = read<WordRegister<0x14C30, u64>>(kpqGpu).word;
  stored.is_stored = 1;
}

void program(const Stream& stream, const GpuVertexStartCommand& command, GpuGeometryState& geometry) {
  write(kpqGpu, VertexContext{make_context_word(command)});
  bind_parameter_buffer(kVertex, stream.instance, command.buffer_id);
  write_registers(stream, command.words, kVertexWork32BitRegisters);
  write_registers(stream, command.long_words, kVertexWork64BitRegisters);
  const GpuStoredVertexWork& stored = *stream.record(command.stored);
  if (!stored.is_stored) {
    begin_geometry(geometry);
    return;
  }
  restore_stopped_work(geometry, stored);
  report(GpuEvent::kVertexContextSwitched, command.identifier, 1, 0, command.context.address);
}

enum class WorkOutcome { kCompleted, kStopped, kDiscarded };

WorkOutcome determine_work_outcome(const Stream& stream, const GpuVertexEndCommand& command,
                                   const GpuVertexInstance& instance, GpuGeometryState& geometry) {
  if (instance.state == GpuVertexInstance::kLost) {
    report(GpuEvent::kWorkDiscarded, kVertex, command.identifier, stream.record(command.buffer)->id);
    return WorkOutcome::kCompleted;
  }
  if (geometry.is_aborted) {
    if (!command.saves_nothing) report(GpuEvent::kEndCommandAborted, command.identifier, stream.instance);
    return WorkOutcome::kCompleted;
  }
  GpuStoredVertexWork& stored = *stream.record(command.stored);
  if (instance.sub_state == GpuVertexInstance::kDiscarded) {
    stored.is_stored = 0;
    return WorkOutcome::kDiscarded;
  }
  const bool has_stopped = read<VertexStatus>(kpqGpu).has_stopped;
  if (has_stopped && !command.saves_nothing) {
    report(GpuEvent::kVertexContextSwitched, command.identifier, 0, 0, command.trace);
    save_stopped_work(stored);
  }
  save_geometry(geometry);
  return has_stopped ? WorkOutcome::kStopped : WorkOutcome::kCompleted;
}
}  // namespace

Stream::Action start_vertex_work(Stream& stream) {
  const auto command = stream.command<GpuVertexStartCommand>();
  GpuParameterBuffer& buffer = *stream.record(command.buffer);
  GpuGeometryState& geometry = *stream.record(command.geometry);
  const bool was_aborted = geometry.is_aborted;
  const bool runs = !was_aborted && !command.is_skipped;
  if (runs) program(stream, command, geometry);
  if (was_aborted) report(GpuEvent::kStartCommandAborted, command.identifier, stream.instance);
  if (!runs) geometry.is_aborted = 1;

  GpuVertexInstance& instance = stream.record(command.instances, stream.instance + 1)[stream.instance];
  instance.stop_reason = 0;
  instance.state = GpuVertexInstance::kRunning;
  instance.context = command.context.address;
  instance.rendered = buffer.rendered;
  ++buffer.filling;
  report(GpuEvent::kVertexWorkStarted, command.identifier, 0,
         pack_work_start_details(stream, command.trace, command.is_skipped), command.context.address);
  if (runs)
    write_release(kpqGpu, VertexKick{1});
  else
    kpqIrqPending |= kVertexWorkDone << stream.instance;
  return stream.advance(sizeof command);
}

Stream::Action end_vertex_work(Stream& stream) {
  const auto command = stream.command<GpuVertexEndCommand>();
  GpuGeometryState& geometry = *stream.record(command.geometry);
  GpuParameterBuffer& buffer = *stream.record(command.buffer);
  GpuVertexInstance& instance = stream.record(command.instances, stream.instance + 1)[stream.instance];
  report(GpuEvent::kVertexWorkEnded, command.identifier, 0, stream.instance, command.trace);
  const WorkOutcome outcome = determine_work_outcome(stream, command, instance, geometry);
  instance.state = GpuVertexInstance::kIdle;
  instance.sub_state = GpuVertexInstance::kNormal;
  instance.context = 0;
  --buffer.filling;
  if (outcome == WorkOutcome::kStopped) return stream.stop(command.resume);
  if (outcome == WorkOutcome::kDiscarded) return stream.defer_start(command.resume);
  ++buffer.filled;
  stream.finish(command.stamp_word, command.stamp);
  return stream.advance(sizeof command);
}
