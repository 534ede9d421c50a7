#include "gpu/data_masters/pixel/pixel.h"

#include <algorithm>

#include "gpu/buffers/parameter_buffer.h"
#include "gpu/data_masters/geometry.h"
#include "gpu/data_masters/pixel/registers.h"
#include "gpu/memory/init_data.h"
#include "gpu/reports/event_ring.h"
#include "gpu/reports/messages.h"
#include "gpu/reports/statistics.h"
#include "gpu/scheduling/compute_request.h"
#include "gpu/scheduling/preemption.h"
#include "gpu/scheduling/retire.h"

namespace {
// After a partial render, the host may have to act before the next work is completed. Notifies the host once, and
// returns whether it was notified now.
bool request_acknowledgement(Channel& channel, GpuPixelWork& work) {
  if (!work.partial_renders || !work.needs_acknowledgement || work.acknowledgement_requested) return false;
  work.acknowledgement_requested = 1;
  channel.context->unacknowledged = 1;
  const GpuCompletion completion = work.completion;
  kpqPostMessage(GpuAcknowledgementRequest{
      .data_master = kPixel, .channel = completion.channel, .stamp = completion.stamp});
  report(GpuEvent::kAcknowledgementRequested, 0, reinterpret_cast<u64>(channel.context), completion.stamp,
         completion.channel);
  return true;
}

void record_buffer_use(GpuGeometryState& geometry, const GpuParameterBuffer& buffer) {
  update_page_count(geometry);
  GpuBufferStatistics* const use = host_record(geometry.use);
  if (!use) return;
  if (use->reset_requested) {
    use->max_used = 0;
    use->max_pages = 0;
    use->resumed = 0;
    use->grown = 0;
    use->reset_requested = 0;
  }
  use->max_used = std::max<u32>(use->max_used, geometry.pages);
  use->max_pages = std::max<u32>(use->max_pages, buffer.pages_in_use);
}
}  // namespace

bool PixelMaster::accept(Channel& channel, Entry&) {
  kpqPreemptLower(channel.context->runs_aside != 1, channel, kPixel);
  kpqComputePreempt(kPixel, channel.context->outranked, channel.level);
  return true;
}

bool PixelMaster::complete(Channel& channel, Entry& entry) {
  switch (entry.kind) {
    case kPixelWork: return complete_rendering(channel, entry);
    case kStandalonePixelWork: return true;
    default: ++kpqShared.pixel->completed; return true;
  }
}

bool PixelMaster::complete_rendering(Channel& channel, Entry& entry) {
  auto& work = entry.work<GpuPixelWork>();
  if (awaits_answer(channel) || request_acknowledgement(channel, work)) return false;
  ++kpqShared.pixel->completed;
  GpuParameterBuffer* const buffer = host_record(work.buffer);
  GpuGeometryState* const geometry = host_record(work.geometry);
  if (buffer && geometry) record_buffer_use(*geometry, *buffer);
  if (last_buffer_.address != work.buffer.address) release_last_parameter_buffer(work.completion.tag);
  last_buffer_ = work.buffer;
  partial_renders_ += work.partial_renders;
  return true;
}

void PixelMaster::on_entries_completed(const Completion& completion, Channel&) {
  release_last_parameter_buffer(completion.tag);
}

// Releases the buffer of the last completed work if the host has not issued further work for it, so that the host can
// use its memory for something else.
void PixelMaster::release_last_parameter_buffer(u32 tag) {
  GpuParameterBuffer* const buffer = host_record(last_buffer_);
  last_buffer_ = {};
  const u32* const issued = buffer ? host_record(buffer->issued) : nullptr;
  if (!issued || *issued != buffer->rendered) return;
  report(GpuEvent::kParameterBufferReleased, tag, buffer->host_word, static_cast<u32>(buffer->id));
  KPQParameterBufferCleanup(buffer);
}

void PixelMaster::end_completion_pass() {
  if (!partial_renders_) return;
  if (kpqStatsPost(GpuPartialRenderStatistic{.kind = kStatisticPartialRenders, .count = partial_renders_}))
    partial_renders_ = 0;
}

void PixelMaster::select_instance_registers(u32 instance) { write(kpqGpu, PixelInstanceSelect{instance}); }

bool PixelMaster::is_running(u32 instance) const {
  return kpqShared.pixel->instances[instance].kind != GpuPixelInstance::kIdle;
}

bool PixelMaster::stop(u32 number, u32 reason) {
  GpuPixelInstance& instance = kpqShared.pixel->instances[number];
  if (instance.stop_reason || instance.is_skipped || instance.kind == GpuPixelInstance::kPartialRender)
    return false;
  select_instance_registers(number);
  PixelKick request;
  request.query = 1;
  write(kpqGpu, request);
  poll([] { return !read<PixelKick>(kpqGpu).is_querying; });
  if (!read<PixelKick>(kpqGpu).busy) {
    if (!read<PixelWorkMode>(kpqGpu).has_no_buffer) {
      write(kpqGpu, PixelBufferInUse{read<PixelBufferInUse>(kpqGpu).word & 0xFF});
      poll([] { return read<PixelBufferInUse>(kpqGpu).is_done; });
    }
    report(GpuEvent::kPixelWorkCancelled, number, 0, 0, instance.context);
    kpqInstanceRelease(*this, number);
    instance.context = 0;
    instance.kind = GpuPixelInstance::kIdle;
    return false;
  }
  report(GpuEvent::kPixelWorkStopping, number, reason, 0, instance.context);
  write(kpqGpu, PixelStopRequest{1});
  instance.stop_reason = reason;
  return true;
}

void PixelMaster::mark_work_lost(u32 instance) {
  kpqShared.pixel->instances[instance].kind = GpuPixelInstance::kDiscarded;
  kpqShared.pixel->instances[instance].context = 0;
}

std::span<GpuQueueProgress> PixelMaster::progress() const { return {kpqShared.pixel->progress, 2}; }
