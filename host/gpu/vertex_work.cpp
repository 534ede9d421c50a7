#include "host/gpu/vertex_work.h"

#include <stdexcept>

namespace host {

void fill_vertex_records(SharedRecord<VertexWorkRecords> records, const GpuWork& work,
                         const WorkParameters& parameters, SharedRecord<GpuVertexMasterState> block) {
  if (!work.geometry || !work.rendered_by)
    throw std::invalid_argument("vertex work needs both `geometry` and `rendered_by`");
  VertexWorkRecords& it = *records.record;
  const GpuBuffer& buffer = *work.geometry->buffer;
  const GpuPointer<GpuVertexInstance> instances{block.address_of(block->instances)};
  const GpuPointer<GpuStoredVertexWork> stored{records.address_of(it.stored)};
  it.stored = {};
  value_for(0x10140, kVertexWork64BitRegisters, it.long_words) = work.duration;
  value_for(0x14820, kVertexWork64BitRegisters, it.long_words) = work.identifier;
  value_for(0x14C98, kVertexWork64BitRegisters, it.long_words) = work.pages;
  it.stream = make_stream(parameters,
                          GpuVertexStartCommand{.word = command_word(KPQSKUCommandTypeVertexStart),
                                                .words = {records.address_of(it.words)},
                                                .long_words = {records.address_of(it.long_words)},
                                                .buffer = buffer.record,
                                                .geometry = work.geometry->state,
                                                .instances = instances,
                                                .buffer_id = static_cast<u32>(buffer.id),
                                                .is_skipped = work.is_skipped,
                                                .stored = stored},
                          kVertexWorkDone,
                          GpuVertexEndCommand{.word = command_word(KPQSKUCommandTypeVertexEnd),
                                              .geometry = work.geometry->state,
                                              .buffer = buffer.record,
                                              .instances = instances,
                                              .stored = stored});
  it.work = {.kind = kVertexWork,
             .target = target_of(work),
             .buffer_id = static_cast<s32>(buffer.id),
             .buffer = buffer.record,
             .geometry = work.geometry->state,
             .scratch_address = work.scratch ? work.scratch->gpu_address : 0,
             .scratch_size = work.scratch ? work.scratch->bytes.size() : 0,
             .partial_render_channel = work.rendered_by->channel,
             .partial_render_entry = static_cast<u8>(work.rendered_by->next_entry()),
             .partial_render_needs_permission = work.partial_render_needs_permission,
             .completion = parameters.completion};
  set_stream(it.work, work, parameters, records.member(it.stream));
}

}  // namespace host
