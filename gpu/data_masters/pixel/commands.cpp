// The commands that start and end pixel work.
#include "gpu/buffers/parameter_buffer.h"
#include "gpu/data_masters/geometry.h"
#include "gpu/data_masters/pixel/pixel.h"
#include "gpu/data_masters/pixel/registers.h"
#include "gpu/data_masters/start.h"
#include "gpu/data_masters/vertex/vertex.h"
#include "gpu/hardware/translation.h"
#include "gpu/reports/event_ring.h"
#include "gpu/threads/events.h"
#include "gpu/work/state.h"

namespace {
void write_progress_word(GpuPointer<GpuProgressWord> pointer) {
  const GpuProgressWord* const progress = host_record(pointer);
  const s32* const current = progress ? host_record(progress->current) : nullptr;
  const bool is_on_its_way = current && progress->end - *current >= 1;
  write(kpqGpu, PixelProgressWord{is_on_its_way ? progress->value : 0});
}

template <typename Command>
bool restore_stopped_work(const Stream& stream, const Command& command) {
  const GpuStoredPixelWork& stored = *stream.record(command.stored);
  if (!stored.is_stored) return false;
  report(GpuEvent::kPixelContextSwitched, command.identifier, 1, 0, command.context.address);
  write(kpqGpu, WordRegister<0x16100, u64>{stored.value_16300});
  write(kpqGpu, WordRegister<0x16108, u64>{stored.value_16308});
  write(kpqGpu, WordRegister<0x14658, u64>{stored.value_14660});
  write(kpqGpu, WordRegister<0x14610, u64>{stored.value_14618});
  modify<PixelWorkMode>(kpqGpu, [](PixelWorkMode& mode) { mode.resumes = 1; });
  return true;
}

void save_stopped_work(const Stream& stream, GpuPointer<GpuStoredPixelWork> pointer, u32 identifier,
                       u64 trace) {
  GpuStoredPixelWork& stored = *stream.record(pointer);
  report(GpuEvent::kPixelWorkRemovedFromGpu, identifier, 0, stream.instance, trace);
  report(GpuEvent::kPixelContextSwitched, identifier, 0, 0, trace);
  stored.value_16300 = read<WordRegister<0x16300, u64>>(kpqGpu).word;
  stored.value_16308 = read<WordRegister<0x16308, u64>>(kpqGpu).word;
  stored.value_14660 = read<WordRegister<0x14660, u64>>(kpqGpu).word;
  stored.value_14618 = read<WordRegister<0x14618, u64>>(kpqGpu).word;
  stored.is_stored = 1;
}

// Returns whether the GPU has stopped the work before its end. It only does so at the firmware's request. Without a
// request, the work has finished, even if the status register says otherwise because the GPU was restarted meanwhile.
bool has_stopped(const Entry& entry) {
  return entry.is_being_stopped && !read<PixelStatus>(kpqGpu).is_finished;
}

void kick() { write_release(kpqGpu, PixelKick{1}); }

// Reports the work as done without running it.
void skip_work(u32 instance) {
  kpqIrqPending |= kPixelWorkDone << instance;
  if (read<PixelMemoryReturnMode>(kpqGpu).is_on) write(kpqGpu, PixelReturnVertexMemory{1});
}

void begin(GpuPixelInstance& instance, GpuPixelInstance::Kind kind, bool is_skipped, u64 context) {
  instance.stop_reason = 0;
  instance.is_skipped = is_skipped;
  instance.kind = kind;
  instance.context = context;
}

void end(Stream& stream, GpuPixelInstance& instance) {
  instance.context = 0;
  instance.kind = GpuPixelInstance::kIdle;
  instance.is_skipped = 0;
  stream.data_master.waiting &= ~(1 << stream.instance);
}

void reload_page_tables_if_required(const Entry& entry) {
  const u32 context = entry.at<u32>(entry.layout().translation_context);
  if (kpqConfiguration.reloads_selector && context < kGpuTranslationContextCount) reload_page_tables(context);
}

// Programs the GPU for the work, including a partial render if one is requested.
void program(const Stream& stream, const GpuFragmentStartCommand& command, const GpuGeometryState& geometry) {
  write(kpqGpu, PixelContext{make_context_word(command)});
  bind_parameter_buffer(kPixel, stream.instance, command.buffer_id);
  load_geometry(geometry, kPixel);
  write_registers(stream, command.words, kPixelWork32BitRegisters);
  write_registers(stream, command.long_words, kPixelWork64BitRegisters);
  if (kpqSettings.partial_renders_are_off) write(kpqGpu, PixelMemoryReturnMode{0});
  write_progress_word(command.progress);
  if (!restore_stopped_work(stream, command))
    kpqPixelPartialRender(*stream.record(command.work), stream.instance);
}

// Ends the work, or only its partial render.
void complete(Stream& stream, const GpuFragmentEndCommand& command) {
  if (*stream.record(command.renders_part) == 1) {
    end_partial_render(stream.entry, *stream.record(command.work), stream.instance);
    stream.data_master.instances[stream.instance].restarts = true;
    return;
  }
  GpuParameterBuffer& buffer = *stream.record(command.buffer);
  ++buffer.rendered;
  stream.finish(command.stamp_word, command.stamp);
  // The buffer is empty now, so the vertex work that waits to rebuild it can begin.
  if (buffer.needs_rebuild && buffer.rendered == buffer.filled) kpqRunWork();
}

void finish(Stream& stream, const GpuFragmentEndCommand& command, GpuPixelInstance& instance) {
  if (kpqSettings.partial_renders_are_off) {
    report(GpuEvent::kPartialRendersDisabled);
    write(kpqGpu, PixelMemoryReturnMode{1});
    write(kpqGpu, WordRegister<0x14658>{0});
    write(kpqGpu, WordRegister<0x14610>{0});
    write(kpqGpu, PixelReturnVertexMemory{1});
  }
  instance.is_stopping = 0;
  report(GpuEvent::kPixelWorkFinished, command.identifier, 0, stream.instance, command.trace);
  report(GpuEvent::kPixelWorkRemovedFromGpu, command.identifier, 0, stream.instance, command.trace);
  complete(stream, command);
  kpqVertex.on_memory_returned(read<PixelBufferInUse>(kpqGpu).slot);
  reload_page_tables_if_required(stream.entry);
}
}  // namespace

Stream::Action start_pixel_work(Stream& stream) {
  const auto command = stream.command<GpuFragmentStartCommand>();
  const GpuGeometryState& geometry = *stream.record(command.geometry);
  GpuPixelWork& work = *stream.record(command.work);
  u32& is_skipped = *stream.record(command.is_skipped);
  const bool is_part = *stream.record(command.partial_render_requested);
  const bool has_parts = is_part || *stream.record(command.partial_renders);
  const u32 was_skipped = is_skipped;
  const bool is_aborted = geometry.is_aborted;
  const bool runs = !was_skipped && !(command.may_skip && has_parts);
  if (!is_aborted)
    program(stream, command, geometry);
  else if (is_part)
    ++work.partial_renders;
  report(GpuEvent::kPixelWorkStarted, command.identifier, is_part,
         pack_work_start_details(stream, command.trace, was_skipped), command.context.address);
  if (is_aborted) {
    if (!was_skipped) report(GpuEvent::kStartCommandAborted, command.identifier, stream.instance);
    kpqIrqPending |= kPixelWorkDone << stream.instance;
  } else if (runs) {
    kick();
  } else {
    skip_work(stream.instance);
    is_skipped = 1;
    ++kpqShared.pixel->skipped;
  }
  begin(stream.record(command.instances, stream.instance + 1)[stream.instance],
        is_part ? GpuPixelInstance::kPartialRender : GpuPixelInstance::kWithGeometry, !is_aborted && !runs,
        command.context.address);
  return stream.advance(sizeof command);
}

Stream::Action end_pixel_work(Stream& stream) {
  const auto command = stream.command<GpuFragmentEndCommand>();
  GpuPixelInstance& instance = stream.record(command.instances, stream.instance + 1)[stream.instance];
  const bool is_aborted = stream.record(command.geometry)->is_aborted;
  const bool is_discarded = instance.kind == GpuPixelInstance::kDiscarded;
  const bool has_to_stop = *stream.record(command.stop_requested);
  if (is_aborted || is_discarded) {
    if (is_discarded)
      report(GpuEvent::kWorkDiscarded, kPixel, command.identifier, stream.instance);
    else if (!has_to_stop)
      report(GpuEvent::kEndCommandAborted, command.identifier, stream.instance);
    complete(stream, command);
    // Vertex work may wait for the memory that this work would have returned. It has to get memory in another way.
    if (vertex_work_needs_memory()) kpqPostEvent(kpqInterrupt, kVertexMemoryNeeded);
    report(GpuEvent::kPixelWorkEnded, command.identifier, stream.instance, is_discarded, is_aborted);
    end(stream, instance);
    return stream.advance(sizeof command);
  }
  if (!instance.is_stopping) report(GpuEvent::kPixelWorkEnded, command.identifier, stream.instance);
  if (has_to_stop) {
    const u32 stopped = kPixelWorkStopped << stream.instance;
    if (!(kpqIrqPending & stopped)) {
      instance.is_stopping = 1;
      return stream.repeat_after_interrupts(kPixelWorkStopped);
    }
    kpqIrqPending &= ~stopped;
  } else if (has_stopped(stream.entry)) {
    save_stopped_work(stream, command.stored, command.identifier, command.trace);
    reload_page_tables_if_required(stream.entry);
    end(stream, instance);
    return stream.stop(command.resume);
  }
  finish(stream, command, instance);
  end(stream, instance);
  return stream.advance(sizeof command);
}

Stream::Action start_standalone_pixel_work(Stream& stream) {
  const auto command = stream.command<GpuStandaloneFragmentStartCommand>();
  unbind_parameter_buffer(kPixel, stream.instance);
  write(kpqGpu, PixelContext{make_context_word(command)});
  write_registers(stream, command.words, kStandalonePixelWork32BitRegisters);
  write_registers(stream, command.long_words, kStandalonePixelWork64BitRegisters);
  write_progress_word(command.progress);
  restore_stopped_work(stream, command);
  report(GpuEvent::kPixelWorkStarted, command.identifier, 0x10,
         pack_work_start_details(stream, command.trace, command.is_skipped), command.context.address);
  if (command.is_skipped)
    skip_work(stream.instance);
  else
    kick();
  begin(stream.record(command.instances, stream.instance + 1)[stream.instance],
        GpuPixelInstance::kWithoutVertexWork, command.is_skipped, command.context.address);
  return stream.advance(sizeof command);
}

Stream::Action end_standalone_pixel_work(Stream& stream) {
  const auto command = stream.command<GpuStandaloneFragmentEndCommand>();
  GpuPixelInstance& instance = stream.record(command.instances, stream.instance + 1)[stream.instance];
  const bool is_discarded = instance.kind == GpuPixelInstance::kDiscarded;
  report(GpuEvent::kPixelWorkEnded, command.identifier, stream.instance, is_discarded);
  report(GpuEvent::kPixelWorkRemovedFromGpu, command.identifier, 0, stream.instance, command.trace);
  if (is_discarded) report(GpuEvent::kWorkDiscarded, kPixel, command.identifier, stream.instance);
  const bool is_completed = is_discarded || command.is_finished || !has_stopped(stream.entry);
  if (!is_completed) save_stopped_work(stream, command.stored, command.identifier, command.trace);
  if (!is_discarded) reload_page_tables_if_required(stream.entry);
  end(stream, instance);
  if (!is_completed) return stream.stop(command.resume);
  stream.finish(command.stamp_word, command.stamp);
  return stream.advance(sizeof command);
}
