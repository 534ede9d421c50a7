#include "gpu/data_masters/vertex/vertex.h"

#include "gpu/buffers/parameter_buffer.h"
#include "gpu/data_masters/pixel/pixel.h"
#include "gpu/data_masters/vertex/registers.h"
#include "gpu/hardware/translation.h"
#include "gpu/memory/init_data.h"
#include "gpu/reports/event_ring.h"
#include "gpu/scheduling/compute_request.h"
#include "gpu/scheduling/preemption.h"
#include "gpu/scheduling/retire.h"
#include "kernel/crash.h"

namespace {
enum BufferChangePhase : u32 { kChangeStarted = 1, kChangeCompleted };
void report_buffer_change(GpuEvent event, BufferChangePhase step, u64 argument_0, u64 argument_1 = 0,
                          u64 argument_2 = 0, u64 argument_3 = 0) {
  const u32 code = static_cast<u32>(event);
  if (kpqSettings.event_classes & 1)
    kpqEventRingPost(code, step, argument_0, argument_1, argument_2, argument_3);
}

// Before vertex work begins, a command that the host has attached to it can enlarge or rebuild its parameter buffer.
// Returns the attached command, or null if there is none of this kind.
template <typename Command>
Command* attached_command(const Entry& entry, u32 kind) {
  Command* const command = host_record(GpuPointer<Command>{entry.attachment});
  return command && command->kind == kind ? command : nullptr;
}

template <typename Command>
GpuParameterBuffer* prepare_buffer(const Command& command) {
  GpuParameterBuffer* const buffer = host_record(command.buffer);
  if (!buffer) return nullptr;
  refresh_translation(command.translation_context);
  buffer->id = command.buffer_id;
  return buffer;
}

void grow_buffer_if_attached(Entry& entry) {
  const GpuGrowParameterBufferCommand* const command =
      attached_command<GpuGrowParameterBufferCommand>(entry, kGrowParameterBuffer);
  if (!command) return;
  report_buffer_change(GpuEvent::kParameterBufferGrowing, kChangeStarted, command->buffer.address);
  if (GpuParameterBuffer* const buffer = prepare_buffer(*command)) {
    const u32 pages = kpqParameterBufferGrow(*buffer, command->translation_context);
    report_buffer_change(GpuEvent::kParameterBufferGrowing, kChangeCompleted, buffer->pages, pages);
  }
  entry.attachment = 0;
}

void rebuild_buffer_if_attached(Entry& entry) {
  const GpuRebuildParameterBufferCommand* const command =
      attached_command<GpuRebuildParameterBufferCommand>(entry, kRebuildParameterBuffer);
  if (!command) return;
  if (GpuParameterBuffer* const buffer = prepare_buffer(*command)) {
    const u32 first_block = command->first_block, context = command->translation_context;
    report_buffer_change(GpuEvent::kParameterBufferRebuilding, kChangeStarted, command->buffer.address,
                         first_block, command->grow_only, buffer->pages);
    if (command->grow_only)
      kpqParameterBufferGrow(*buffer, context);
    else
      kpqParameterBufferRebuild(*buffer, first_block, context);
    report_buffer_change(GpuEvent::kParameterBufferRebuilding, kChangeCompleted, buffer->pages);
  }
  entry.attachment = 0;
}
}  // namespace

bool VertexMaster::accept(Channel& channel, Entry& entry) {
  grow_buffer_if_attached(entry);
  const auto& work = entry.work<GpuVertexWork>();
  if (GpuParameterBuffer* const buffer = host_record(work.buffer)) {
    buffer->id = work.buffer_id;
    register_parameter_buffer(*buffer);
  }
  kpqPreemptLower(true, channel, kVertex);
  kpqComputePreempt(kVertex, channel.context->outranked, channel.level);
  return true;
}

// Vertex work must not start before the earlier work of its channel has ended. Otherwise, it might take all memory,
// which it only returns after the earlier work has ended, and the earlier work could not end for lack of memory. A
// parameter buffer that has to be rebuilt must be empty first.
bool VertexMaster::may_begin(Channel& channel, Entry& entry) {
  if (channel.dispatched != channel.retired) return false;
  const auto& work = entry.work<GpuVertexWork>();
  GpuParameterBuffer* const buffer = host_record(work.buffer);
  if (buffer && buffer->needs_rebuild) {
    if (buffer->rendered != buffer->filled) return false;
    const u32 context = work.translation_context;
    report(GpuEvent::kParameterBufferRebuilt, work.completion.tag, static_cast<u32>(buffer->id),
           buffer->rendered);
    refresh_translation(context);
    kpqParameterBufferRebuild(*buffer, buffer->first_block, context);
  }
  rebuild_buffer_if_attached(entry);
  if (GpuGeometryState* const geometry = host_record(work.geometry)) {
    geometry->is_aborted = 0;
    geometry->pages = 0;
  }
  return true;
}

bool VertexMaster::complete(Channel&, Entry&) {
  ++kpqShared.vertex->completed;
  return true;
}

void VertexMaster::select_instance_registers(u32 instance) { write(kpqGpu, VertexInstanceSelect{instance}); }

bool VertexMaster::is_running(u32 instance) const {
  return kpqShared.vertex->instances[instance].state == GpuVertexInstance::kRunning;
}

bool VertexMaster::stop(u32 number, u32 reason) {
  GpuVertexInstance& instance = kpqShared.vertex->instances[number];
  if (instance.stop_reason) return false;
  select_instance_registers(number);
  VertexKick request;
  request.query = 1;
  write(kpqGpu, request);
  if (!read<VertexKick>(kpqGpu).busy) {
    write(kpqGpu, VertexBufferInUse{read<VertexBufferInUse>(kpqGpu).word & 0xFF});
    poll([] { return read<VertexBufferInUse>(kpqGpu).is_done; });
    report(GpuEvent::kVertexWorkCancelled, number, 0, 0, instance.context);
    kpqInstanceRelease(*this, number);
    instance.state = GpuVertexInstance::kIdle;
    instance.context = 0;
    return false;
  }
  report(GpuEvent::kVertexWorkStopping, number, reason, 0, instance.context);
  write(kpqGpu, VertexStopRequest{1});
  instance.stop_reason = reason;
  return true;
}

void VertexMaster::mark_work_lost(u32 number) {
  GpuVertexInstance& instance = kpqShared.vertex->instances[number];
  const u32 sub_state = instance.sub_state;
  if (sub_state > GpuVertexInstance::kDiscarded)
    KSQ_abort("Unexpected TA sub-state found in Interrupt Post recovery: %u", sub_state);
  cancel_host_request(number);
  if (sub_state == GpuVertexInstance::kPartialRendering) kpqPixel.cancel_partial_render(number);
  rendering_ &= ~(1 << number);
  instance.state = GpuVertexInstance::kLost;
  instance.sub_state = GpuVertexInstance::kNormal;
  instance.rendered = 0;
  if (instances[number].entry) mark_stopped_work_lost(*instances[number].entry);
}

// Marks the geometry as lost: neither this work nor its pixel work can use the buffer's contents.
void VertexMaster::mark_stopped_work_lost(Entry& entry) {
  const GpuCompletion completion = entry.completion();
  report(GpuEvent::kCommandAborted, completion.channel, completion.stamp, completion.tag);
  if (GpuGeometryState* const geometry = host_record(entry.work<GpuVertexWork>().geometry))
    geometry->is_aborted = 1;
}

std::span<GpuQueueProgress> VertexMaster::progress() const { return {kpqShared.vertex->progress, 1}; }
