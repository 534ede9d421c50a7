// Handles vertex work whose parameter buffer is full. The work waits until there is more memory: the host adds some,
// pixel work returns some, or its own pixel work renders the geometry so far.
#include "gpu/buffers/parameter_buffer.h"
#include "gpu/counters/register_sampler.h"
#include "gpu/data_masters/geometry.h"
#include "gpu/data_masters/pixel/pixel.h"
#include "gpu/data_masters/vertex/registers.h"
#include "gpu/data_masters/vertex/vertex.h"
#include "gpu/hardware/translation.h"
#include "gpu/memory/host_memory.h"
#include "gpu/memory/init_data.h"
#include "gpu/reports/event_ring.h"
#include "gpu/reports/messages.h"
#include "gpu/requests/control.h"
#include "gpu/streams/stream.h"
#include "gpu/threads/events.h"
#include "gpu/threads/power_state.h"
#include "gpu/work/state.h"

namespace {
bool consume_interrupt(u32 interrupt) {
  const bool is_raised = kpqIrqPending & interrupt;
  kpqIrqPending &= ~interrupt;
  return is_raised;
}

void sample(u32 source, u32 instance, const GpuVertexWork& work) {
  if (are_work_boundaries_sampled())
    kpqRegisterSampleTake(source, kVertex, instance, work.sample_argument, work.completion.tag, &work);
}

// Marks the vertex queue as progressing, since it only waits for the firmware. If the queue was suspected to hang, the
// recovery thread checks again whether a recovery is necessary.
void clear_stall() {
  GpuQueueProgress& progress = kpqShared.vertex->progress[0];
  if (progress.state != GpuQueueProgress::kProgressing) kpqPostEvent(kpqRecovery, kRecoveryRequested);
  progress.state = GpuQueueProgress::kProgressing;
}

u32 translation_context() {
  const WorkContext context{read<VertexContext>(kpqGpu).word};
  return context.translation_context;
}
}  // namespace

struct VertexMaster::WaitingWork {
  u32 number;
  GpuVertexInstance& instance;
  const GpuVertexWork& work;
  GpuParameterBuffer& buffer;
  GpuGeometryState& geometry;

  void count(u32 GpuBufferStatistics::*what) const {
    if (GpuBufferStatistics* const use = host_record(geometry.use)) ++(use->*what);
  }
  void resume() const {
    report(GpuEvent::kVertexWorkResumed, work.completion.tag, 0, buffer.pages);
    write_release(kpqGpu, MemoryAvailableFlag{1});
    write(kpqGpu, VertexResumeRequest{1});
    count(&GpuBufferStatistics::grown);
    instance.sub_state = GpuVertexInstance::kNormal;
    ++kpqVertex.resumed;
  }
  void resume_and_sample_counters() const {
    resume();
    sample(kWorkBegin, number, work);
  }
  void resume_without_memory() const {
    ++buffer.partial_renders_resumed;
    kpqPixel.cancel_partial_render(number);
    report(GpuEvent::kVertexWorkResumed, work.completion.tag, 1, buffer.pages);
    load_geometry(geometry, kVertex);
    write(kpqGpu, WordRegister<0x14500>{3});
    write(kpqGpu, GeometryRenderedFlag{1});
    poll([] { return !(read<GeometryRenderedFlag>(kpqGpu).word & 1); });
    write_release(kpqGpu, MemoryAvailableFlag{1});
    write(kpqGpu, VertexResumeWithEmptyBuffer{1});
    count(&GpuBufferStatistics::resumed);
    sample(kWorkBegin, number, work);
    instance.sub_state = GpuVertexInstance::kNormal;
  }
  bool grow_buffer() const {
    const GpuMemoryBlockRing* const ring = host_record(buffer.block_control);
    if (!ring || ring->write == buffer.blocks_taken) return false;
    const u32 context = translation_context();
    refresh_translation(context);
    report(GpuEvent::kParameterBufferGrowing, 1, reinterpret_cast<u64>(&buffer));
    const u32 pages = kpqParameterBufferGrow(buffer, context);
    report(GpuEvent::kParameterBufferGrowing, 2, buffer.pages, pages);
    return pages;
  }
};

void VertexMaster::handle_memory_events() {
  constexpr u64 kTimeout = 30;
  for (u32 i = 0; i < kGpuInstanceCounts[kVertex]; ++i) {
    if (!(kpqIrqPending & (kVertexWorkOutOfMemory | kVertexWorkPaused) << i)) continue;
    GpuVertexInstance& instance = kpqShared.vertex->instances[i];
    const bool has_work = is_running(i);  // false if the GPU reports an event of work that has already ended
    const u32 tag = instances[i].entry ? instances[i].entry->completion().tag : 0;
    select_instance_registers(i);
    if (consume_interrupt(kVertexWorkOutOfMemory << i)) {
      report(GpuEvent::kVertexWorkOutOfMemory, tag);
      write(kpqGpu, OutOfMemoryAcknowledge{1});
      if (has_work) instance.sub_state = GpuVertexInstance::kPausedForMemory;
      if (kpqIrqPowerView & kReportedPoweringDown) kpqPostEvent(kpqBackground, kCheckAllDataMasters);
    }
    if (consume_interrupt(kVertexWorkPaused << i)) {
      report(GpuEvent::kVertexWorkPaused, tag);
      write(kpqGpu, VertexPauseAcknowledge{1});
      wait_for_handshake([] { return !(read<VertexPauseAcknowledge>(kpqGpu).word & 1); }, kTimeout);
      if (has_work) instance.sub_state = GpuVertexInstance::kOutOfMemory;
      if (instances[i].entry) sample(kWorkEnd, i, instances[i].entry->work<GpuVertexWork>());
    }
    clear_stall();
  }
}

void VertexMaster::handle_memory_requests() {
  handle_memory_events();
  kpqRunningEntries(enabled, [this](u32 i) {
    GpuVertexInstance& instance = kpqShared.vertex->instances[i];
    const auto& work = instances[i].entry->work<GpuVertexWork>();
    GpuParameterBuffer* const buffer = buffer_of(kVertex, i);
    GpuGeometryState* const geometry = host_record(work.geometry);
    if (is_running(i) && buffer && geometry) try_resume({i, instance, work, *buffer, *geometry});
  });
}

void VertexMaster::try_resume(const WaitingWork& waiting) {
  GpuVertexInstance& instance = waiting.instance;
  const GpuParameterBuffer& buffer = waiting.buffer;
  if (instance.sub_state == GpuVertexInstance::kPartialRendering && !(rendering_ >> waiting.number & 1)) {
    select_instance_registers(waiting.number);
    waiting.resume_without_memory();
    return;
  }
  const u32 request = kpqShared.vertex->partial_render;
  const bool is_mine = request && requesting_instance_ == waiting.number;
  if (instance.sub_state != GpuVertexInstance::kOutOfMemory ||
      (is_mine && request == GpuPartialRenderAnswer::kRequested))
    return;
  select_instance_registers(waiting.number);
  if (waiting.grow_buffer()) {
    cancel_host_request(waiting.number);
    waiting.resume();
    return;
  }
  if (const u32 rendered = buffer.rendered; rendered != instance.rendered) {
    instance.rendered = rendered;
    cancel_host_request(waiting.number);
    waiting.resume_and_sample_counters();
    return;
  }
  if (instance.rendered != buffer.filled && kpqPixel.will_free_memory(buffer)) {
    kpqRunWork();
    return;
  }
  if (request && !is_mine) return;  // the host answers only one request at a time
  cancel_host_request(waiting.number);
  if (request == GpuPartialRenderAnswer::kResume) {
    waiting.resume_and_sample_counters();
    return;
  }
  const bool always_needs_permission = kpqStateArea->settings.partial_renders_need_permission;
  if (!request && (always_needs_permission || waiting.work.partial_render_needs_permission)) {
    ask_host_for_memory(waiting);
    return;
  }
  begin_partial_render(waiting);
}

// An instance that continues for any reason withdraws its request to the host, so that another instance can send one.
void VertexMaster::cancel_host_request(u32 number) {
  if (!kpqShared.vertex->partial_render || requesting_instance_ != number) return;
  kpqShared.vertex->partial_render = GpuPartialRenderAnswer::kNoRequest;
  kpqPostEvent(kpqInterrupt, kVertexMemoryNeeded);
}

bool VertexMaster::awaits_partial_render_decision(u32 number) const {
  return kpqShared.vertex->partial_render == GpuPartialRenderAnswer::kRequested &&
         requesting_instance_ == number;
}

void VertexMaster::ask_host_for_memory(const WaitingWork& waiting) {
  const u32 sequence = waiting.buffer.partial_render_sequence++, context = translation_context();
  kpqShared.vertex->partial_render = GpuPartialRenderAnswer::kRequested;
  requesting_instance_ = waiting.number;
  report(GpuEvent::kPartialRenderRequested, waiting.work.completion.tag, context,
         static_cast<u32>(waiting.buffer.id), sequence);
  kpqPostMessage(GpuPartialRenderRequest{.translation_context = context,
                                         .buffer = waiting.buffer.id,
                                         .sequence = sequence,
                                         .instance = waiting.number,
                                         .token = kpqMapRequestBlock->token});
}

void VertexMaster::begin_partial_render(const WaitingWork& waiting) {
  const GpuVertexWork& work = waiting.work;
  if (!kpqPixel.request_partial_render(waiting.number, work)) return;
  save_geometry(waiting.geometry);
  update_page_count(waiting.geometry);
  ++waiting.buffer.partial_renders_begun;
  waiting.instance.sub_state = GpuVertexInstance::kPartialRendering;
  rendering_ |= 1 << waiting.number;
  kpqRunWork();
}

// Ends the wait of the instance whose partial render is done. Several instances may wait, each for its own partial
// render.
void VertexMaster::on_partial_render_done(u32 channel, u32 stamp) {
  kpqRunningEntries(rendering_, [=, this](u32 i) {
    const GpuCompletion completion = instances[i].entry->completion();
    if (completion.channel == channel && completion.stamp == stamp) rendering_ &= ~(1 << i);
  });
}

void VertexMaster::on_memory_returned(u32 slot) {
  for (u32 i = 0; i < kGpuInstanceCounts[kVertex]; ++i) {
    select_instance_registers(i);
    if (read<VertexBufferInUse>(kpqGpu).slot == slot && vertex_work_needs_memory()) {
      kpqPostEvent(kpqInterrupt, kVertexMemoryNeeded);
      return;
    }
  }
}

void answer_partial_render(const GpuDeviceControlCommand& command) {
  const auto& answer = command.as<GpuPartialRenderAnswer>();
  const bool is_granted = answer.is_granted;
  u32 pages = 0;
  {
    const LockGuard lock(kpqWorkStateLock);
    const u32 instance = answer.instance, context = static_cast<u32>(answer.translation_context);
    // Ignores an answer to a request from before a recovery, and a second answer to the same request.
    if (answer.token != kpqMapRequestBlock->token || !kpqVertex.awaits_partial_render_decision(instance)) {
      report(GpuEvent::kPartialRenderRequestAnswered, 0, answer.tag, 0, 1);
      return;
    }
    GpuParameterBuffer* const buffer = is_granted ? buffer_of(kVertex, instance) : nullptr;
    if (buffer) {
      refresh_translation(context);
      pages = kpqParameterBufferGrow(*buffer, context);
    }
    kpqShared.vertex->partial_render =
        is_granted ? GpuPartialRenderAnswer::kResume : GpuPartialRenderAnswer::kRender;
  }
  report(GpuEvent::kPartialRenderRequestAnswered, is_granted, answer.tag, pages);
  kpqPostEvent(kpqInterrupt, kVertexMemoryNeeded);
}
