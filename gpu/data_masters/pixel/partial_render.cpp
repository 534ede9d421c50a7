// Partial renders: pixel work renders the geometry that its vertex work has produced so far, because the parameter
// buffer is full.
#include "gpu/data_masters/pixel/pixel.h"
#include "gpu/data_masters/pixel/registers.h"
#include "gpu/data_masters/vertex/vertex.h"
#include "gpu/memory/host_memory.h"
#include "gpu/memory/init_data.h"
#include "gpu/streams/stream.h"
#include "gpu/threads/events.h"
#include "gpu/work/barriers.h"
#include "gpu/work/state.h"

namespace {
using PixelControl = WordRegister<0x15318, u64>;
void set(u32 offset, u64 value) { write_register64(kpqGpu.base + offset, value); }

// Stores the incomplete picture, so that the next part can continue with it.
void store_render_target(const GpuPixelWork& work, u64& control) {
  constexpr u32 kStores = 0x20;
  constexpr u64 kStoresDepth = 0x8'0000, kStoresStencil = 0x4'0000, kAtTheEnd = u64{0xF} << 56;
  using StoreMode = WordRegister<0x15358>;
  modify<StoreMode>(kpqGpu, [](StoreMode& mode) { mode.word |= kStores; });
  set(0x15330, work.value_15330);
  set(0x153C8, work.value_153c8);
  set(0x15340, work.value_15340);
  set(0x153D8, work.value_153d8);
  if (work.value_15330) control |= kStoresDepth;
  if (work.value_15340) control |= kStoresStencil;
  control &= ~kAtTheEnd;
}

void load_render_target(const GpuPixelWork& work, u64& control) {
  constexpr u32 kLoads = 0x200;
  constexpr u64 kLoadsDepth = 0x8000, kLoadsStencil = 0x4000;
  write(kpqGpu, WordRegister<0x15308>{work.value_15308 | kLoads});
  set(0x15328, work.value_15330);
  set(0x153C0, work.value_153c8);
  set(0x15338, work.value_15340);
  set(0x153D0, work.value_153d8);
  if (work.word_658) control |= kLoadsDepth;
  if (work.word_688) control |= kLoadsStencil;
}

bool must_load_picture(const GpuPixelWork& work, u32 completed_parts, bool is_part) {
  if (!is_part) return work.loads_last;
  return !completed_parts && (work.value_15330 || work.word_6a0 || work.loads_first);
}
}  // namespace

bool PixelMaster::request_partial_render(u32 vertex_instance, const GpuVertexWork& work) {
  PartialRender& render = requested_[vertex_instance];
  if (render.is_requested || work.partial_render_channel >= kGpuChannelCount) return false;
  const GpuCompletion completion = work.completion;
  render = {work.partial_render_channel, work.partial_render_entry, completion.channel, completion.stamp,
            true};
  kpqShared.pixel->partial_renders[0].channel = render.channel;
  ++kpqShared.pixel->partial_renders[0].requested;
  return true;
}

void PixelMaster::cancel_partial_render(u32 vertex_instance) {
  requested_[vertex_instance].is_requested = false;
  kpqShared.pixel->partial_renders[0].channel = ~u32{0};
}

bool PixelMaster::will_free_memory(const GpuParameterBuffer& buffer) const {
  for (const u32 number : kpqChannelSets.data_master[kPixel]) {
    const Channel& channel = kpqChannels[number];
    for (u32 i = channel.retired; i != channel.accepted; i = next_entry(i)) {
      Entry& entry = channel.entries[i];
      const bool has_begun = entry.state != Entry::kAccepted;
      // An entry that waits for a barrier also blocks all later work of its channel.
      if (!has_begun && kpqBarrierCheck(entry) != kNoPendingBarrier) break;
      if (entry.kind == kPixelWork && entry.state != Entry::kFinished &&
          host_record(entry.work<GpuPixelWork>().buffer) == &buffer)
        return true;
    }
  }
  return false;
}

// Starts the requested partial renders whose pixel work is next in its channel. The others stay requested, since their
// pixel work may not have arrived yet or may be behind other work.
void PixelMaster::prepare_dispatch() {
  for (PartialRender& render : requested_) {
    if (!render.is_requested) continue;
    Channel& channel = kpqChannels[render.channel];
    if (!channel.context || channel.dispatched == channel.accepted || channel.dispatched != render.entry)
      continue;
    Entry& entry = channel.entries[channel.dispatched];
    if (entry.kind != kPixelWork || entry.partial_render) continue;
    entry.partial_render = static_cast<u8>(1 + render.vertex_channel);
    entry.stamp = render.vertex_stamp;
    entry.work<GpuPixelWork>().partial_render_requested = 1;
    ++kpqShared.pixel->partial_renders[0].handed_over;
    render.is_requested = false;
    // Another instance of the vertex data master may need memory, too.
    if (vertex_work_needs_memory()) kpqPostEvent(kpqInterrupt, kVertexMemoryNeeded);
    kpqChannelSets.to_dispatch.add(render.channel);
  }
}

bool PixelMaster::can_ignore_barrier(const Entry& entry, const GpuBarrier& barrier) const {
  return entry.partial_render == 1 + (barrier.channel & 0xFF) &&
         static_cast<s32>(barrier.value - entry.stamp) >= 0;
}

void kpqPixelPartialRender(GpuPixelWork& work, u32 instance) {
  const u32 done = work.partial_renders;
  const bool is_part = work.partial_render_requested;
  if (!done && !is_part) return;
  if (is_part) {
    set(0x15378, work.value_15378);
    set(0x15380, work.value_15380);
  }
  if (done) {
    set(0x15368, work.value_15368);
    set(0x15370, work.value_15370);
  }
  modify<PixelWorkMode>(kpqGpu,
                        [&](PixelWorkMode& mode) { mode.loads = must_load_picture(work, done, is_part); });
  write(kpqGpu, PixelProgressWord{0});
  u64 control = work.value_15318;
  if (is_part) store_render_target(work, control);
  if (done) load_render_target(work, control);
  write(kpqGpu, PixelControl{control});
  if (!is_part) return;
  work.partial_renders = done + 1;
  kpqShared.pixel->rendering_parts |= 1 << instance;
}

void end_partial_render(const Entry& entry, GpuPixelWork& work, u32 instance) {
  kpqShared.pixel->rendering_parts &= ~(1 << instance);
  if (GpuParameterBuffer* const buffer = host_record(work.buffer)) ++buffer->partial_renders_done;
  work.partial_render_requested = 0;
  if (entry.partial_render) kpqVertex.on_partial_render_done(entry.partial_render - 1u, entry.stamp);
}

Stream::Action start_or_end_partial_render(Stream& stream) {
  const auto command = stream.command<GpuPartialRenderCommand>();
  GpuPixelWork& work = *stream.record(command.work);
  if (stream.word().is_start)
    kpqPixelPartialRender(work, stream.instance);
  else
    end_partial_render(stream.entry, work, stream.instance);
  return stream.advance(sizeof command);
}
